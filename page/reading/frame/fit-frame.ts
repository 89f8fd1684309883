const MIN_HEIGHT = 24;
/** The tallest the frame of a designed letter grows. Longer ones scroll inside it; a plain text scrolls with the pane. */
const MAIL_FRAME_MAX_HEIGHT = 12_000;

type Fitting = {
  /** Its sender has designed it. */
  isDesigned: boolean;
  /** Told the height of the frame with its border after every measurement. */
  onHeight: (height: number) => void;
};

/**
 * Keeps the frame as tall as its letter. A designed letter is measured again only when something has come to it: a picture,
 * a typeface, other colours, another width. What it changes by itself, with time or under the pointer, scrolls in its frame:
 * it would push the program's own buttons to where somebody is about to press.
 */
export function keepFrameFitting(frame: HTMLIFrameElement, letter: Document, fitting: Fitting) {
  const ended = new AbortController();
  const { signal } = ended;
  let pending = 0;
  // Heights are written in the next animation frame only: written at once, they would notify the observer again.
  const measure = () => {
    pending ||= requestAnimationFrame(() => {
      pending = 0;
      fitFrame(frame, letter, fitting);
    });
  };
  let width = frame.clientWidth;
  const observer = new ResizeObserver(() => {
    const isOutside = frame.clientWidth !== width;
    width = frame.clientWidth;
    if (isOutside || !fitting.isDesigned) measure();
    else if (neededHeight(frame, letter) > frame.clientHeight) {
      letter.documentElement.style.setProperty('--mail-overflow', 'auto');
    }
  });
  observer.observe(letter.body);
  observer.observe(frame);
  for (const event of ['load', 'error']) letter.addEventListener(event, measure, { signal, capture: true });
  // Nothing is drawn out of sight, but what stands below the letter needs its place there too.
  fitFrame(frame, letter, fitting);
  const end = () => {
    cancelAnimationFrame(pending);
    observer.disconnect();
    ended.abort();
  };
  return { measure, end };
}

function fitFrame(frame: HTMLIFrameElement, letter: Document, { isDesigned, onHeight }: Fitting): void {
  const maxHeight = isDesigned ? MAIL_FRAME_MAX_HEIGHT : Infinity;
  const { style } = letter.documentElement;
  const width = Math.floor(Number.parseFloat(getComputedStyle(frame).width));
  if (width > 0) {
    style.setProperty('--mail-viewport-width', `${width}px`);
    style.setProperty('--mail-content-width', `${width}px`);
    // The space around the content of a table counts too, and only its layout tells how much there is.
    const excess = letter.body.scrollWidth - width;
    if (excess > 0) style.setProperty('--mail-content-width', `${Math.max(width - excess, width / 2)}px`);
  }
  const overflow = letter.body.scrollWidth > width ? 'auto hidden' : 'hidden';
  style.setProperty('--mail-overflow', overflow);
  let needed = neededHeight(frame, letter);
  if (needed !== frame.clientHeight) {
    // A letter that wants to be as tall as its window and a bit more would grow at every measurement. In a window
    // that is too small for it, it shows its own height.
    frame.style.height = `${MIN_HEIGHT}px`;
    needed = neededHeight(frame, letter);
    frame.style.height = `${Math.min(Math.max(needed, MIN_HEIGHT), maxHeight)}px`;
  }
  if (needed > maxHeight) style.setProperty('--mail-overflow', 'auto');
  onHeight(frame.offsetHeight);
}

function neededHeight(frame: HTMLIFrameElement, { body, documentElement: root }: Document): number {
  const scrollBar = Math.max(frame.clientHeight - root.clientHeight, 0);
  const { top, bottom } = body.getBoundingClientRect();
  const margin = Number.parseFloat(getComputedStyle(body).marginBottom) || 0;
  const flow = Math.max(top + body.scrollHeight, bottom + margin) + root.scrollTop;
  // What a letter places by itself is not in its body.
  const placed = root.scrollHeight > root.clientHeight ? root.scrollHeight : 0;
  return Math.ceil(Math.max(flow, placed) + scrollBar);
}
