import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PROGRAM_ROOT, RESOURCES } from '../../kit/program-root.ts';
import { userFolder } from './user-folder.ts';

/** The name that the browser gives its window on Wayland. */
const DESKTOP_ENTRY = 'chrome-_Velmora_Mail-Default';
const START = join(PROGRAM_ROOT, 'tools/start-from-menu.sh');

/**
 * On Wayland a window can't bring its own icon, so the desktop looks for a file with the window's name. Without it the
 * program would be a gear called "chrome-_Velmora…". GNOME also lets only programs with such a file come to the front
 * after a click on their notice. With it, the program is also in the desktop's menu. KDE's taskbar still shows Debian's
 * Chromium on Wayland, because that browser's own file claims all windows of its process.
 */
export async function describeToDesktop(env: NodeJS.ProcessEnv): Promise<void> {
  const folder = join(userFolder(env, 'XDG_DATA_HOME', '.local/share'), 'applications');
  const file = join(folder, `${DESKTOP_ENTRY}.desktop`);
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Velmora Mail',
    `Icon=${escaped(join(RESOURCES, 'icon.png'))}`,
    // GNOME looks for the first word as it is written, so it can't be a path with a percent sign.
    `Exec=/usr/bin/env ${escaped(quoted(START))}`,
    // Who deletes the program's folder loses the entry in the menu, too.
    `TryExec=${escaped(START)}`,
    'Categories=Network;Email;',
    'StartupWMClass=velmora-mail',
    '',
  ];
  const content = lines.join('\n');
  // After each write the desktop reads its list of programs anew.
  if ((await readFile(file, 'utf8').catch(() => '')) === content) return;
  await mkdir(folder, { recursive: true });
  // KDE doesn't notice a file that is only overwritten.
  await rm(file, { force: true });
  await writeFile(file, content);
}

/** For a value of the file. */
const escaped = (text: string) => text.replaceAll('\\', '\\\\');
/** For a word of the command, in which a percent sign begins a placeholder. */
const quoted = (word: string) => `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
