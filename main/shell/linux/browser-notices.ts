import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { Notices } from '../desktop-shell.ts';
import type { BrowserExtension } from './browser-extension.ts';

/**
 * Shows notices through the browser. On Wayland, GNOME lets a window come to the front only with a permission that it
 * gives with the click, and the browser can use only the one for its own notices.
 */
export function createBrowserNotices(extension: BrowserExtension, icon: string): Pick<Notices, 'show'> {
  const clicks = new Map<unknown, () => void>();
  const ready = loadedOnce(async () => {
    const worker = await extension.get();
    worker.on('Runtime.consoleAPICalled', ({ args: [event, id] }) => {
      const onClick = clicks.get(id?.value);
      clicks.delete(id?.value);
      if (event?.value === 'clicked') onClick?.();
    });
    return worker;
  });
  return {
    async show({ title, body, onClick }) {
      const worker = await ready.get();
      const id = crypto.randomUUID();
      const notice = { type: 'basic', iconUrl: icon, title, message: body };
      const expression = `chrome.notifications.create(${JSON.stringify(id)}, ${JSON.stringify(notice)})`;
      const { exceptionDetails } = await worker.send('Runtime.evaluate', { expression, awaitPromise: true });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      clicks.set(id, onClick);
    },
  };
}
