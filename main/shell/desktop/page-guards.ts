import type { WebContents } from 'electron';
import type { WindowOptions } from '../desktop-shell.ts';
import { isPageFrame } from './page-addresses.ts';

type Options = Pick<WindowOptions, 'framePaths' | 'developmentOrigin'>;

/** Prevents the page from navigating away, opening windows and embedding anything but its allowed frames. */
export function guardPage(contents: WebContents, { framePaths, developmentOrigin }: Options): void {
  function mayShow(address: string, isMainFrame: boolean): boolean {
    // The development server reloads its page.
    if (developmentOrigin !== undefined && address.startsWith(`${developmentOrigin}/`)) return true;
    if (isMainFrame) return false;
    // The content of `srcdoc` frames comes from the page itself.
    return address === 'about:srcdoc' || isPageFrame(address, framePaths);
  }

  contents.setWindowOpenHandler(() => ({ action: 'deny' }));
  contents.on('will-attach-webview', (event) => event.preventDefault());
  contents.on('will-frame-navigate', (event) => {
    if (!mayShow(event.url, event.isMainFrame)) event.preventDefault();
  });
  contents.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
}
