/**
 * Whether this is where the page may have a frame drawn: `frame-1.invalid`, `frame-2.invalid` and so on, each with the one
 * file for frames. Browsers draw every domain in a process of its own, and `.invalid` ones are nobody's.
 */
export function isFrameAddress({ host, pathname }: URL, framePath: string): boolean {
  return /^frame-\d+\.invalid$/.test(host) && pathname === framePath;
}
