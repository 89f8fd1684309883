import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { PROGRAM_ROOT, RESOURCES } from '../../kit/program-root.ts';

/** The name that the browser gives its window on Wayland. */
const DESKTOP_ENTRY = 'chrome-_Velmora_Mail-Default';

/**
 * On Wayland a window can't bring its own icon, so the desktop looks for a file with the window's name. Without it the
 * program would be a gear called "chrome-_Velmora…". GNOME also lets only programs with such a file come to the front
 * after a click on their notice. KDE ignores hidden files, so there the program is in the menu too. Even so, its taskbar
 * shows Debian's Chromium instead on Wayland, because that browser's own file claims all windows of its process.
 */
export async function describeToDesktop(env: NodeJS.ProcessEnv): Promise<void> {
  const chosen = env.XDG_DATA_HOME;
  const data = chosen && isAbsolute(chosen) ? chosen : join(env.HOME || homedir(), '.local/share');
  const lines = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Velmora Mail',
    `Icon=${escaped(join(RESOURCES, 'icon.png'))}`,
    // The menu may not find npm, which a version manager has installed for the terminal.
    `Exec=${escaped(START.map(quoted).join(' '))}`,
    `Path=${escaped(PROGRAM_ROOT)}`,
    'Categories=Network;Email;',
    'OnlyShowIn=KDE;',
    'StartupWMClass=velmora-mail',
    '',
  ];
  await mkdir(join(data, 'applications'), { recursive: true });
  await writeFile(join(data, 'applications', `${DESKTOP_ENTRY}.desktop`), lines.join('\n'));
}

const IMPORTS = ['own-node.mjs', 'compiled-code.mjs'].flatMap((file) => ['--import', `./tools/${file}`]);
const START = [process.execPath, ...IMPORTS, 'tools/start.ts'];

/** For a value of the file. */
const escaped = (text: string) => text.replaceAll('\\', '\\\\');
/** For a word of the command, in which a percent sign begins a placeholder. */
const quoted = (word: string) => `"${word.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`;
