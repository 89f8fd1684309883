import { createProcessFrame, newFrameProcess } from '../kit/process/frame-process.ts';

type ReadyFrame = ReturnType<typeof createProcessFrame> & { process: number };

/** After this long with one letter, the user doesn't notice that another process starts. */
const UNDISTURBED_MS = 1_000;

/** The frame for the next letter is prepared while the user reads, which also keeps its process alive. */
let process = newFrameProcess();
let spare: ReadyFrame | undefined;
/** The process of the letter that is shown. */
let used: number | undefined;
let renewal: ReturnType<typeof setTimeout> | undefined;

export function prepareLetterFrame(): void {
  if (!spare?.element.isConnected) spare = createLetterFrame();
  clearTimeout(renewal);
  if (process === used) renewal = setTimeout(renewProcess, UNDISTURBED_MS);
}

/** Moves the prepared frame to the place of the letter. */
export function takeLetterFrame(place: Element): ReadyFrame {
  clearTimeout(renewal);
  const taken = spare?.element.isConnected ? spare : createLetterFrame();
  spare = undefined;
  used = taken.process;
  taken.element.hidden = false;
  taken.element.className = 'mail-frame';
  // `moveBefore` keeps the frame's document; `append` would load it again.
  place.moveBefore(taken.element, null);
  return taken;
}

/** Makes the next letters use another process. The old one ends with its last frame. */
export function leaveLetterProcess(): void {
  process = newFrameProcess();
  spare?.element.remove();
}

/**
 * Prepares another process, because a letter that has taken over its own would see all later ones. Until it is ready
 * the old one is used, so that leafing quickly through many letters stays fast.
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
  // Removes a spare frame whose process has ended, so that no letter is put into it.
  void frame.ended.then(() => spare?.element === frame.element && frame.element.remove());
  return { ...frame, process };
}
