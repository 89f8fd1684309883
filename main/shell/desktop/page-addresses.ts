import { PAGE_HOST } from '../desktop-shell.ts';
import { isFrameAddress } from '../frame-address.ts';

export const SCHEME = 'velmora-mail';

export const pageAddress = (path: string) => `${SCHEME}://${PAGE_HOST}${path}`;

/** Returns whether an address is one of the files for frames, each of which has a host of its own. */
export function isPageFrame(address: string, framePaths: readonly string[]): boolean {
  const url = new URL(address);
  return url.protocol === `${SCHEME}:` && isFrameAddress(url, framePaths);
}
