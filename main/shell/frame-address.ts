/**
 * Returns whether a frame may be loaded from an address: one of the files for frames on a host such as
 * `frame-1.invalid`. The browser can give each domain its own process, and `.invalid` domains don't exist.
 */
export function isFrameAddress({ host, pathname }: URL, framePaths: readonly string[]): boolean {
  return /^frame-\d+\.invalid$/.test(host) && framePaths.includes(pathname);
}
