import { PAGE_HOST } from '../desktop-shell.ts';
import { isFrameAddress } from '../frame-address.ts';

/** The window's own scheme. Its addresses exist in this program only. */
export const SCHEME = 'velmora-mail';

export const pageAddress = (path: string) => `${SCHEME}://${PAGE_HOST}${path}`;

/** Frames are drawn at hosts of their own, and show nothing else than the file for them. */
export function isPageFrame(address: string, framePaths: readonly string[]): boolean {
  const url = new URL(address);
  return url.protocol === `${SCHEME}:` && isFrameAddress(url, framePaths);
}
