/**
 * Whether this is where the page may have a frame drawn: `frame-1.invalid`, `frame-2.invalid` and so on, each with one
 * of the files for frames. A browser can draw each domain in a process of its own, and `.invalid` ones are nobody's.
 */
export function isFrameAddress({ host, pathname }: URL, framePaths: readonly string[]): boolean {
  return /^frame-\d+\.invalid$/.test(host) && framePaths.includes(pathname);
}
