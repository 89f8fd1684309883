import { escapeHtml } from '../../../shared/html.ts';
import { loadedOnce } from '../../kit/loaded-once.ts';
import type { Notices } from '../desktop-shell.ts';
import type { DesktopBus } from './desktop-bus.ts';

const SERVICE = {
  name: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
};

type Ended = Parameters<Notices['show']>[0]['ended'];

export function createNotices(bus: DesktopBus, { name, icon }: { name: string; icon: string }): Notices {
  const shown = new Map<number, Ended>();

  function end(id: unknown, how: 'clicked' | 'closed') {
    const ended = shown.get(Number(id));
    shown.delete(Number(id));
    ended?.(how);
  }

  /** What the service can do. Asked before the first notice, when listening begins, too. */
  const capabilities = loadedOnce(async (): Promise<string[]> => {
    const { interface: source, path } = SERVICE;
    await bus.on({ interface: source, path, member: 'ActionInvoked' }, (id) => end(id, 'clicked'));
    await bus.on({ interface: source, path, member: 'NotificationClosed' }, (id) => end(id, 'closed'));
    const [names] = await bus.call(SERVICE, 'GetCapabilities');
    return names as string[];
  });

  return {
    async supported() {
      return capabilities.get().then(
        () => true,
        () => false,
      );
    },
    async show({ title, body, ended }) {
      try {
        const hasMarkup = (await capabilities.get()).includes('body-markup');
        const text = hasMarkup ? escapeHtml(body) : body;
        const [id] = await bus.call(
          SERVICE,
          'Notify',
          'susssasa{sv}i',
          name,
          0,
          icon,
          title,
          text,
          ['default', 'Открыть'],
          {},
          -1,
        );
        shown.set(Number(id), ended);
      } catch {
        ended('failed');
      }
    },
  };
}
