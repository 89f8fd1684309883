import { createProcessFrame, newFrameProcess } from '../kit/frame-process.ts';

type ReadyFrame = ReturnType<typeof createProcessFrame> & { process: number };

/** Who stays with a letter for so long doesn't notice that another process starts. */
const UNDISTURBED_MS = 1_000;

/** The next letter's frame is made ready while the reader still reads, which keeps the process too. */
let process = newFrameProcess();
let spare: ReadyFrame | undefined;
/** The process of the letter on show. */
let used: number | undefined;
let renewal: ReturnType<typeof setTimeout> | undefined;

export function prepareLetterFrame(): void {
  if (!spare?.element.isConnected) spare = createLetterFrame();
  clearTimeout(renewal);
  if (process === used) renewal = setTimeout(renewProcess, UNDISTURBED_MS);
}

/** Puts the frame for one letter into its place. */
export function takeLetterFrame(place: Element): ReadyFrame {
  clearTimeout(renewal);
  const taken = spare?.element.isConnected ? spare : createLetterFrame();
  spare = undefined;
  used = taken.process;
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

/**
 * A letter may have taken over its process, which then would see every letter after it. Until another process is ready the
 * old one serves: who looks through many letters quickly doesn't wait.
 */
async function renewProcess(): Promise<void> {
  process = newFrameProcess();
  const frame = createLetterFrame();
  await frame.loaded;
  spare?.element.remove();
  spare = frame;
}

function createLetterFrame(): ReadyFrame {
  const frame = createProcessFrame(process, 'letter.html');
  frame.element.title = 'Содержимое письма';
  document.body.append(frame.element);
  // A letter is never put where nothing can be drawn any more.
  void frame.ended.then(() => spare?.element === frame.element && frame.element.remove());
  return { ...frame, process };
}
