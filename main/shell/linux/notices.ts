import { escapeHtml } from '../../../shared/html.ts';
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
  let capabilities: Promise<string[]> | undefined;

  function end(id: unknown, how: 'clicked' | 'closed') {
    const ended = shown.get(Number(id));
    shown.delete(Number(id));
    ended?.(how);
  }

  /** Also starts listening: what the service can do is asked before the first notice. */
  async function connect(): Promise<string[]> {
    const { interface: source, path } = SERVICE;
    await bus.on({ interface: source, path, member: 'ActionInvoked' }, (id) => end(id, 'clicked'));
    await bus.on({ interface: source, path, member: 'NotificationClosed' }, (id) => end(id, 'closed'));
    const [names] = await bus.call(SERVICE, 'GetCapabilities');
    return names as string[];
  }

  function ready() {
    capabilities ??= connect().catch((error) => {
      capabilities = undefined;
      throw error;
    });
    return capabilities;
  }

  return {
    async supported() {
      return ready().then(
        () => true,
        () => false,
      );
    },
    async show({ title, body, ended }) {
      try {
        const hasMarkup = (await ready()).includes('body-markup');
        const text = hasMarkup ? escapeHtml(body) : body;
        const [id] = await bus.call(
          SERVICE,
          'Notify',
          'susssasa{sv}i',
          ...[name, 0, icon, title, text, ['default', 'Открыть'], {}, -1],
        );
        shown.set(Number(id), ended);
      } catch {
        ended('failed');
      }
    },
  };
}
