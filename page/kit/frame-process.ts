/**
 * What others have sent is drawn in processes of its own, so that it can be ended whatever it makes the browser do. The
 * window has one for each number in the address of a frame, and it ends with the last of its frames.
 */
let last = 0;

export function newFrameProcess(): number {
  last += 1;
  return last;
}

/**
 * An empty frame for `document.body`, out of sight. `loaded` settles once it shows its document, and `ended` when its
 * process ends before it, where the shell can tell.
 */
export function createProcessFrame(process: number, file: string) {
  const element = document.createElement('iframe');
  element.hidden = true;
  element.sandbox.add('allow-scripts', 'allow-same-origin');
  // A development server has no other host than its own.
  const host = location.protocol === 'http:' ? '' : `//frame-${process}.invalid`;
  element.src = `${host}/${file}`;
  const loaded = new Promise<void>((resolve) => element.addEventListener('load', () => resolve()));
  const ended = new Promise<void>((resolve) => element.addEventListener('error', () => resolve()));
  return { element, loaded, ended };
}
