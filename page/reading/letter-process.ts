import { createProcessFrame, newFrameProcess } from '../kit/frame-process.ts';

/** The next letter's frame is made ready while the reader still reads, which keeps the process too. */
let process = newFrameProcess();
let spare: ReadyFrame | undefined;

type ReadyFrame = ReturnType<typeof createProcessFrame>;

export function prepareLetterFrame(): void {
  if (spare?.element.isConnected) return;
  spare = createProcessFrame(process, 'letter.html');
  spare.element.title = 'Содержимое письма';
  document.body.append(spare.element);
}

/** Puts the frame for one letter into its place. */
export function takeLetterFrame(place: Element): ReadyFrame {
  prepareLetterFrame();
  const taken = spare as ReadyFrame;
  spare = undefined;
  taken.element.hidden = false;
  taken.element.className = 'mail-frame';
  // Any other way into the page would load it again.
  place.moveBefore(taken.element, null);
  return taken;
}

/** The next letters are drawn by another process. This one ends with the last of its frames. */
export function leaveLetterProcess(): void {
  process = newFrameProcess();
  spare?.element.remove();
}
