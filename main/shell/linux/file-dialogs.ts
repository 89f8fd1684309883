import { access } from 'node:fs/promises';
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
const CANCELLED = 1;
/** No dialog can be shown, seen and closed within this time. */
const QUICKEST_PERSON_MS = 200;

/** The values of a call to the portal, each with its type. */
type Options = Record<string, [string, unknown]>;

/** Shows the desktop's file dialogs through its portal. */
export function createFileDialogs(bus: DesktopBus): FileDialogs {
  async function choose(method: 'OpenFile' | 'SaveFile', title: string, options: Options) {
    const token = `velmora_${crypto.randomUUID().replaceAll('-', '')}`;
    let response: Awaited<ReturnType<typeof awaitResponse>> | undefined;
    try {
      response = await awaitResponse(token);
      await bus.call(CHOOSER, method, 'ssa{sv}', '', title, [
        ['handle_token', ['s', token]],
        ...Object.entries(options),
      ]);
      const start = performance.now();
      const [code, results] = await response.answer;
      if (code !== CHOSEN) {
        // GNOME gives the same answer to Escape as when its file manager, which shows the dialog, is missing.
        const hasFailed = code !== CANCELLED && performance.now() - start < QUICKEST_PERSON_MS;
        if (hasFailed) throw new Error(`No file dialog was opened: ${code}`);
        return [];
      }
      const { uris = [] } = results as { uris?: string[] };
      return uris.map((address) => fileURLToPath(address));
    } catch (cause) {
      throw new UserError(
        // The portal alone shows no dialogs, and one that runs already finds this part only after the next sign-in.
        'Окно выбора файла недоступно. Установите xdg-desktop-portal-gtk (sudo apt-get install xdg-desktop-portal-gtk) и повторите попытку. Если это не поможет, войдите в систему заново.',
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
    async save({ title, defaultName, filters = [] }) {
      let suggested: Options = { current_name: ['s', defaultName] };
      for (;;) {
        const [path] = await choose('SaveFile', title, { ...suggested, ...withFilters(filters) });
        const whole = path && withEnding(path, filters);
        // The desktop has asked only whether to replace the file at `path`. For another one, it must ask again.
        if (!whole || whole === path || !(await exists(whole))) return whole;
        suggested = { current_file: ['ay', Buffer.from(`${whole}\0`)] };
      }
    },
  };
}

/** Not every desktop adds the ending, without which its dialogs don't offer the file again. */
function withEnding(path: string, [filter]: readonly FileFilter[]): string {
  const ending = filter && `.${filter.extensions[0]}`;
  if (!ending || path.toLowerCase().endsWith(ending)) return path;
  return path.replace(/\.?$/, ending);
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );

function withFilters(filters: FileFilter[] = []): Options {
  if (filters.length === 0) return {};
  const GLOB = 0;
  const patterns = (extension: string) => [extension.toLowerCase(), extension.toUpperCase()];
  const entries = filters.map(({ name, extensions }) => [
    name,
    extensions.flatMap(patterns).map((extension) => [GLOB, `*.${extension}`]),
  ]);
  return { filters: ['a(sa(us))', entries] };
}
