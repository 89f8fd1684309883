import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { PROGRAM_ROOT } from '../../kit/program-root.ts';
import type { LaunchedBrowser } from './browser-launch.ts';
import type { PageStorage } from './page-storage.ts';

const EXTENSION = join(PROGRAM_ROOT, 'main/shell/linux/zoom-extension');

/**
 * Zooms the page like the browser's own zoom, to any percentage. Only extensions can do this, so an empty one is
 * loaded at the first change. At the start, the window opens with the last zoom.
 */
export function createPageZoom({ browser, session, folder }: LaunchedBrowser, storage: PageStorage) {
  let worker: ReturnType<typeof startWorker> | undefined;

  async function startWorker() {
    const created = browser.next(
      'Target.targetCreated',
      ({ targetInfo }) => targetInfo.type === 'service_worker',
    );
    // A browser that is a snap can't read the program's own folder.
    const path = join(folder, 'zoom-extension');
    await cp(EXTENSION, path, { recursive: true });
    await browser.send('Extensions.loadUnpacked', { path, enableInIncognito: true });
    const { targetId } = (await created).targetInfo;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const started = session(sessionId);
    // Before the extension's script has run, its functions exist but never answer.
    const ready = started.next('Runtime.consoleAPICalled');
    await started.send('Runtime.enable');
    await ready;
    return started;
  }

  return async function setZoom(factor: number): Promise<void> {
    if (factor === storage.zoom()) return;
    storage.setZoom(factor);
    worker ??= startWorker();
    const expression = `(${zoomTabs})(${factor})`;
    await (await worker).send('Runtime.evaluate', { expression, awaitPromise: true });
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
