/**
 * Letters are drawn in a process of their own, which the shell starts for this document: one for each number in its
 * address. An empty frame keeps the process between two letters, because a new one takes a few hundred milliseconds.
 */
let number = 1;
let keeper: HTMLIFrameElement | undefined;

/** The address of a frame for one letter. */
export const letterFrameAddress = () => `/letter.html?${number}`;

/** Called when a letter's frame is there. Two frames at the same time would start two processes. */
export function keepLetterProcess(): void {
  if (keeper?.isConnected) return;
  keeper = document.createElement('iframe');
  keeper.hidden = true;
  keeper.sandbox.add('allow-scripts', 'allow-same-origin');
  keeper.src = letterFrameAddress();
  document.body.append(keeper);
}

/** The next letters are drawn by another process. This one ends with the last of its frames. */
export function leaveLetterProcess(): void {
  number += 1;
  keeper?.remove();
}
