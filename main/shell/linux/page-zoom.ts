import type { BrowserExtension } from './browser-extension.ts';
import type { PageStorage } from './page-storage.ts';

/**
 * Zooms the page like the browser's own zoom, to any percentage. Only extensions can do this. At the start, the window
 * opens with the last zoom.
 */
export function createPageZoom(extension: BrowserExtension, storage: PageStorage) {
  return async function setZoom(factor: number): Promise<void> {
    if (factor === storage.zoom()) return;
    storage.setZoom(factor);
    const expression = `(${zoomTabs})(${factor})`;
    await (await extension.get()).send('Runtime.evaluate', { expression, awaitPromise: true });
  };
}

declare const chrome: {
  tabs: {
    query(filter: object): Promise<{ id: number }[]>;
    setZoomSettings(id: number, settings: { scope: 'per-tab' }): Promise<void>;
    setZoom(id: number, factor: number): Promise<void>;
  };
};

/** Runs in the extension. */
async function zoomTabs(factor: number) {
  for (const { id } of await chrome.tabs.query({})) {
    await chrome.tabs.setZoomSettings(id, { scope: 'per-tab' });
    await chrome.tabs.setZoom(id, factor);
  }
}
