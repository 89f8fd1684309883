/**
 * Content from other people is drawn in separate processes, which can be ended if they hang the browser. Each number
 * in a frame's address gets a process of its own, which ends with its last frame.
 */
let last = 0;

export function newFrameProcess(): number {
  last += 1;
  return last;
}

/**
 * Creates a hidden frame for `document.body`. `loaded` resolves when its document is shown. `ended` resolves if its
 * process ends, where the shell can detect that.
 */
export function createProcessFrame(process: number, file: string) {
  const element = document.createElement('iframe');
  element.hidden = true;
  element.sandbox.add('allow-scripts', 'allow-same-origin');
  // The development server has only one host.
  const host = location.protocol === 'http:' ? '' : `//frame-${process}.invalid`;
  element.src = `${host}/${file}`;
  const loaded = new Promise<void>((resolve) => element.addEventListener('load', () => resolve()));
  const ended = new Promise<void>((resolve) => element.addEventListener('error', () => resolve()));
  return { element, loaded, ended };
}
