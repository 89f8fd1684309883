const MIN_HEIGHT = 24;
/** The greatest height of a designed letter's frame; longer ones scroll inside. Plain text has no limit. */
const MAIL_FRAME_MAX_HEIGHT = 12_000;

type Fitting = {
  /** True for letters with their own design, false for plain text. */
  isDesigned: boolean;
  /** Called after every measurement with the frame's height, border included. */
  onHeight: (height: number) => void;
};

/**
 * Keeps the frame as tall as its letter. A designed letter is measured again only after a change from outside: a
 * picture, a font, other colours, another width. If the letter changes its own height, by an animation or under the
 * pointer, it scrolls inside the frame, so that the program's buttons below don't move under a click.
 */
export function keepFrameFitting(frame: HTMLIFrameElement, letter: Document, fitting: Fitting) {
  const ended = new AbortController();
  const { signal } = ended;
  let pending = 0;
  // Heights are set in the next animation frame; set at once, they would trigger the observer again.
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
  // Measured at once: hidden windows get no animation frames, but the content below needs its place.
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
    // The space around a table's content counts too, and is known only after layout.
    const excess = letter.body.scrollWidth - width;
    if (excess > 0) style.setProperty('--mail-content-width', `${Math.max(width - excess, width / 2)}px`);
  }
  const overflow = letter.body.scrollWidth > width ? 'auto hidden' : 'hidden';
  style.setProperty('--mail-overflow', overflow);
  let needed = neededHeight(frame, letter);
  if (needed !== frame.clientHeight) {
    // The height is measured in a very low frame. A letter that wants to be a bit taller than its window would
    // otherwise grow with every measurement.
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
  // Absolutely placed parts may lie outside the body.
  const placed = root.scrollHeight > root.clientHeight ? root.scrollHeight : 0;
  return Math.ceil(Math.max(flow, placed) + scrollBar);
}
