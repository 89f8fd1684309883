import type { WebContents } from 'electron';
import type { WindowOptions } from '../desktop-shell.ts';
import { isPageFrame } from './page-addresses.ts';

type Options = Pick<WindowOptions, 'framePaths' | 'developmentOrigin'>;

/** Keeps the page where it is: it opens no windows and embeds nothing but the frames it is meant to have. */
export function guardPage(contents: WebContents, { framePaths, developmentOrigin }: Options): void {
  function mayShow(address: string, isMainFrame: boolean): boolean {
    // A development server reloads its page.
    if (developmentOrigin !== undefined && address.startsWith(`${developmentOrigin}/`)) return true;
    if (isMainFrame) return false;
    // What a frame is filled with in place, the page has written itself.
    return address === 'about:srcdoc' || isPageFrame(address, framePaths);
  }

  contents.setWindowOpenHandler(() => ({ action: 'deny' }));
  contents.on('will-attach-webview', (event) => event.preventDefault());
  contents.on('will-frame-navigate', (event) => {
    if (!mayShow(event.url, event.isMainFrame)) event.preventDefault();
  });
  contents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
}
