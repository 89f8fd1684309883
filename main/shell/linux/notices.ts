import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import type { Notices } from '../desktop-shell.ts';
import type { DesktopBus } from './desktop-bus.ts';

const SERVICE = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

export function createNotices(bus: DesktopBus, { name, icon }: { name: string; icon: string }): Notices {
  const clicks = new Map<unknown, () => void>();

  /** The service's capabilities. Also starts listening for clicks. */
  const capabilities = loadedOnce(async (): Promise<string[]> => {
    // Called first, because it fails without a service, and repeated attempts must not leave listeners behind.
    const [names] = await bus.call(SERVICE, 'GetCapabilities');
    await bus.on(SERVICE, 'ActionInvoked', (id) => {
      const onClick = clicks.get(id);
      clicks.delete(id);
      onClick?.();
    });
    await bus.on(SERVICE, 'NotificationClosed', (id) => void clicks.delete(id));
    return names as string[];
  });

  return {
    async supported() {
      return capabilities.get().then(
        () => true,
        () => false,
      );
    },
    async show({ title, body, onClick }) {
      const known = await capabilities.get();
      const text = known.includes('body-markup') ? escapeMarkup(body) : body;
      // A service that can't show buttons, as on Ubuntu Unity, would open a dialog for each letter.
      const actions = known.includes('actions') ? ['default', 'Открыть'] : [];
      const notice = [name, 0, icon, title, text, actions, {}, -1];
      const [id] = await bus.call(SERVICE, 'Notify', 'susssasa{sv}i', ...notice);
      clicks.set(id, onClick);
    },
  };
}

/** Leaves quotation marks alone, because GNOME shows "&#39;" as it is. */
const escapeMarkup = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
