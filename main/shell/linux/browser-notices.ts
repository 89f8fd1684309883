import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { Notices } from '../desktop-shell.ts';
import type { BrowserExtension } from './browser-extension.ts';

const CLICKED = 'noticeClicked';

/**
 * Shows notices through the browser. On Wayland, GNOME lets a window come to the front only with a permission that it
 * gives with the click, and the browser can use only the one for its own notices.
 */
export function createBrowserNotices(extension: BrowserExtension, icon: string): Pick<Notices, 'show'> {
  const clicks = new Map<string, () => void>();
  const ready = loadedOnce(async () => {
    const worker = await extension.get();
    worker.on('Runtime.bindingCalled', ({ payload }) => {
      clicks.get(payload)?.();
      clicks.delete(payload);
    });
    await worker.send('Runtime.addBinding', { name: CLICKED });
    await worker.send('Runtime.evaluate', { expression: `(${followClicks})(${CLICKED})` });
    return worker;
  });
  return {
    async show({ title, body, onClick }) {
      const id = crypto.randomUUID();
      clicks.set(id, onClick);
      const notice = { type: 'basic', iconUrl: icon, title, message: body };
      const expression = `chrome.notifications.create(${JSON.stringify(id)}, ${JSON.stringify(notice)})`;
      const { exceptionDetails } = await (await ready.get()).send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    },
  };
}

declare const chrome: {
  notifications: {
    onClicked: { addListener(listener: (id: string) => void): void };
    getAll(): Promise<Record<string, true>>;
    clear(id: string): Promise<void>;
  };
  windows: {
    onFocusChanged: { addListener(listener: (window: number) => void): void };
    getAll(): Promise<{ id: number }[]>;
    update(id: number, change: { focused: true }): Promise<void>;
  };
};

/** Runs in the extension. */
function followClicks(report: (id: string) => void) {
  chrome.notifications.onClicked.addListener(async (id) => {
    for (const window of await chrome.windows.getAll()) {
      await chrome.windows.update(window.id, { focused: true });
    }
    report(id);
  });
  // GNOME's dock counts the notices beside the icon, also those of letters that were read meanwhile.
  chrome.windows.onFocusChanged.addListener(async (window) => {
    if (window < 0) return;
    for (const id of Object.keys(await chrome.notifications.getAll())) await chrome.notifications.clear(id);
  });
}
