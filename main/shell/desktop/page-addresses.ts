import { PAGE_HOST } from '../desktop-shell.ts';

/** The window's own scheme. Its addresses exist in this program only. */
export const SCHEME = 'velmora-mail';

export const pageAddress = (path: string) => `${SCHEME}://${PAGE_HOST}${path}`;

/**
 * Where a frame is drawn; undefined for every address that frames may not show. The shell draws each host in a process
 * of its own, so a frame that the page asks for at its own host is sent on to one that is the frame's alone.
 */
export function frameAddress(address: string, framePath: string): string | undefined {
  const { protocol, host, pathname, search } = new URL(address);
  const number = /^\?(\d+)$/.exec(search)?.[1];
  if (protocol !== `${SCHEME}:` || pathname !== framePath || number === undefined) return undefined;
  const own = `frame-${number}`;
  return host === PAGE_HOST || host === own ? `${SCHEME}://${own}${framePath}${search}` : undefined;
}
