import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { UserError } from '../../../shared/user-error.ts';
import type { FileDialogs, FileFilter } from '../desktop-shell.ts';
import { awaitAnswer } from './desktop-answer.ts';
import type { DesktopBus } from './desktop-bus.ts';

const CHOOSER = {
  name: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.FileChooser',
};
const CHOSEN = 0;

/** Shows the desktop's file dialogs through its portal. */
export function createFileDialogs(bus: DesktopBus): FileDialogs {
  async function choose(
    method: 'OpenFile' | 'SaveFile',
    title: string,
    options: Record<string, [string, unknown]>,
  ) {
    const { Variant } = await import('dbus-next');
    const token = `velmora_${crypto.randomUUID().replaceAll('-', '')}`;
    const values = Object.entries({ handle_token: ['s', token] as [string, unknown], ...options });
    const variants = values.map(([name, [signature, value]]) => [name, new Variant(signature, value)]);
    let response: Awaited<ReturnType<typeof awaitResponse>> | undefined;
    try {
      response = await awaitResponse(token);
      await bus.call(CHOOSER, method, 'ssa{sv}', '', title, Object.fromEntries(variants));
      const [code, results] = await response.answer;
      // Only the button "Cancel" is answered alike everywhere. For Escape and the X, desktops have other numbers.
      if (code !== CHOSEN) return [];
      const { uris } = results as { uris?: { value: string[] } };
      return (uris?.value ?? []).map((address) => fileURLToPath(address));
    } catch (cause) {
      throw new UserError(
        'Окно выбора файла недоступно. Установите службу рабочего стола xdg-desktop-portal и повторите попытку.',
        { cause },
      );
    } finally {
      response?.stop();
    }
  }

  /** The portal answers at an address that the token determines. */
  async function awaitResponse(token: string) {
    const sender = (await bus.ownName()).slice(1).replaceAll('.', '_');
    const path = `${CHOOSER.path}/request/${sender}/${token}`;
    return awaitAnswer(bus, { ...CHOOSER, interface: 'org.freedesktop.portal.Request', path }, 'Response');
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
      return path && filters ? withEnding(path, extname(defaultName)) : path;
    },
  };
}

/** Not every desktop adds the ending, without which its dialogs don't offer the file again. */
function withEnding(path: string, ending: string): string {
  const whole = path.endsWith(ending) ? path : path + ending;
  // The user was only asked whether to replace the file at `path`.
  return existsSync(whole) ? path : whole;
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
