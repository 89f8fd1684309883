/** The tallest a letter's frame grows; a longer letter scrolls inside it. */
const MAIL_FRAME_MAX_HEIGHT = 12_000;
const MAIL_FRAME_MIN_HEIGHT = 24;

/** Keeps the frame as tall as its letter, until the answered function is called. */
export function keepFrameFitting(frame: HTMLIFrameElement, letter: Document): () => void {
  let pending = 0;
  // Heights are written in the next animation frame only: written at once, they would notify the observer again.
  const schedule = () => {
    pending ||= requestAnimationFrame(() => {
      pending = 0;
      fitFrame(frame, letter);
    });
  };
  const observer = new ResizeObserver(schedule);
  observer.observe(letter.body);
  observer.observe(frame);
  window.addEventListener('resize', schedule);
  schedule();
  return () => {
    cancelAnimationFrame(pending);
    observer.disconnect();
    window.removeEventListener('resize', schedule);
  };
}

function fitFrame(frame: HTMLIFrameElement, letter: Document): void {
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
    const scroller = frame.closest('.reader-content');
    const position = scroller?.scrollTop ?? 0;
    frame.style.height = `${MAIL_FRAME_MIN_HEIGHT}px`;
    needed = neededHeight(frame, letter);
    frame.style.height = `${Math.min(Math.max(needed, MAIL_FRAME_MIN_HEIGHT), MAIL_FRAME_MAX_HEIGHT)}px`;
    if (scroller) scroller.scrollTop = position;
  }
  if (needed > MAIL_FRAME_MAX_HEIGHT) style.setProperty('--mail-overflow', 'auto');
}

function neededHeight(frame: HTMLIFrameElement, { body, documentElement: root }: Document): number {
  const scrollBar = Math.max(frame.clientHeight - root.clientHeight, 0);
  const { top, bottom } = body.getBoundingClientRect();
  const margin = Number.parseFloat(getComputedStyle(body).marginBottom) || 0;
  return Math.ceil(Math.max(top + body.scrollHeight, bottom + margin) + root.scrollTop + scrollBar);
}
