/**
 * Letters are drawn in a process of their own: the window has one for each number in the address of their document. The
 * next letter's frame is made ready while the reader still reads, which keeps the process too.
 */
let number = 1;
let spare: ReadyFrame | undefined;

type ReadyFrame = { element: HTMLIFrameElement; loaded: Promise<void> };

export function prepareLetterFrame(): void {
  if (spare?.element.isConnected) return;
  const element = document.createElement('iframe');
  element.title = 'Содержимое письма';
  element.hidden = true;
  element.sandbox.add('allow-scripts', 'allow-same-origin');
  // A development server has no other host than its own.
  const host = location.protocol === 'http:' ? '' : `//frame-${number}.invalid`;
  element.src = `${host}/letter.html`;
  const loaded = new Promise<void>((resolve) => element.addEventListener('load', () => resolve()));
  document.body.append(element);
  spare = { element, loaded };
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
  number += 1;
  spare?.element.remove();
}
