import { fileURLToPath } from 'node:url';
import { UserError } from '../../../shared/user-error.ts';
import type { FileDialogs, FileFilter } from '../desktop-shell.ts';
import type { DesktopBus } from './desktop-bus.ts';

const CHOOSER = {
  name: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};
const CHOSEN = 0;
const CANCELLED = 1;

/** The desktop's own file dialogs, asked for through its portal. */
export function createFileDialogs(bus: DesktopBus): FileDialogs {
  let count = 0;

  async function choose(
    method: 'OpenFile' | 'SaveFile',
    title: string,
    options: Record<string, [string, unknown]>,
  ) {
    const { Variant } = await import('dbus-next');
    count += 1;
    const token = `velmora_${process.pid}_${count}`;
    let stopListening = () => {};
    try {
      const sender = (await bus.ownName()).slice(1).replaceAll('.', '_');
      const path = `${CHOOSER.path}/request/${sender}/${token}`;
      const { promise: answer, resolve } = Promise.withResolvers<unknown[]>();
      const response = { interface: 'org.freedesktop.portal.Request', member: 'Response', path };
      stopListening = await bus.on(response, (...body) => resolve(body));
      const values = Object.entries({ handle_token: ['s', token] as [string, unknown], ...options });
      const variants = values.map(([name, [signature, value]]) => [name, new Variant(signature, value)]);
      await bus.call(CHOOSER, method, 'ssa{sv}', '', title, Object.fromEntries(variants));
      const [code, results] = await answer;
      if (code === CANCELLED) return [];
      if (code !== CHOSEN) throw new Error(`The file dialog ended with ${code}`);
      const { uris } = results as { uris?: { value: string[] } };
      return (uris?.value ?? []).map((address) => fileURLToPath(address));
    } catch (cause) {
      throw new UserError(
        'Окно выбора файла недоступно. Установите службу рабочего стола xdg-desktop-portal и повторите попытку.',
        { cause },
      );
    } finally {
      stopListening();
    }
  }

  return {
    open: ({ title, filters, multiple = false, directory = false }) =>
      choose('OpenFile', title, {
        multiple: ['b', multiple],
        directory: ['b', directory],
        ...withFilters(filters),
      }),
    async save({ title, defaultName, filters }) {
      const [path] = await choose('SaveFile', title, {
        current_name: ['s', defaultName],
        ...withFilters(filters),
      });
      return path;
    },
  };
}

function withFilters(filters: FileFilter[] = []): Record<string, [string, unknown]> {
  if (filters.length === 0) return {};
  const GLOB = 0;
  const patterns = (extension: string) => [extension.toLowerCase(), extension.toUpperCase()];
  const entries = filters.map(({ name, extensions }) => [
    name,
    extensions.flatMap(patterns).map((extension) => [GLOB, `*.${extension}`]),
  ]);
  return { filters: ['a(sa(us))', entries] };
}
