// Prepares the machine for the script that npm runs next. It runs before anything is installed, with any version of
// Node, so it is plain JavaScript without packages.
import { spawnSync } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { delimiter, dirname, join, sep } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));

/**
 * What to install, in the words with which packages name what they depend on, each with the programs or files that show
 * that it is installed. Any one of them is enough.
 */
const window = {
  // The translations, which bring the browser along, are for date fields and the menus of text fields, which the browser
  // draws. Linux Mint has none, and on Ubuntu "chromium-browser" installs a snap with all languages. Without the font,
  // emoji in names and letters are empty boxes.
  'chromium-l10n | chromium | chromium-browser, fonts-noto-color-emoji': [
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
  ],
};
/** It also brings the session's bus and the window that asks for its password. Other keyrings serve as well. */
const keyring = {
  'gnome-keyring': [
    '/usr/share/dbus-1/services/org.freedesktop.secrets.service',
    'kwalletd5',
    'kwalletd6',
    'keepassxc',
  ],
};
const servers = {
  'fonts-noto-color-emoji': ['/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf'],
  xvfb: ['Xvfb'],
  xdotool: ['xdotool'],
  'dovecot-imapd': ['dovecot'],
  'dbus-daemon': ['dbus-daemon'],
  'dbus-bin': ['dbus-send'],
  'gnome-keyring': ['gnome-keyring-daemon'],
  // `chattr` protects the archive's index, even from root.
  e2fsprogs: ['chattr'],
  openssl: ['openssl'],
  procps: ['ps'],
  unzip: ['unzip'],
};
/** The programs with which `npm run bench` compares. */
const yardsticks = { isync: ['mbsync'] };
const needed = {
  start: { ...window, ...keyring },
  package: {},
  test: { ...window, ...servers },
  bench: { ...window, ...servers, ...yardsticks },
}[process.argv[2]];

// Ctrl+C also reaches the programs that this one waits for, and some of them tidy up before they end.
process.on('SIGINT', () => {});
refuseSudo();
requireNode();
await installPrograms();
installNodePackages();
if (process.argv[2] === 'test') unpackCourier();

function refuseSudo() {
  if (process.getuid?.() !== 0 || Number(process.env.SUDO_UID) !== statSync(root).uid) return;
  fail(
    'Please start this without sudo. It would leave files in this folder that only the administrator can change, and the next start would fail. Where the administrator is needed, it asks.',
  );
}

/**
 * On Linux, any Node will do that all packages accept according to "engines" in package.json, because the program's
 * own Node is one of the packages. npm silently leaves out a package that doesn't accept the running Node.
 */
function requireNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  const [needed, isEnough, source] =
    process.platform === 'linux'
      ? [
          '20.19, 22.12',
          major === 20 ? minor >= 19 : major > 22 || (major === 22 && minor >= 12),
          'This installs it: sudo npm install --global node@22',
        ]
      : ['24', major >= 24, 'You find it at https://nodejs.org.'];
  if (isEnough) return;
  fail(`Node ${needed} or later is needed, and this is ${process.versions.node}. ${source}`);
}

function installNodePackages() {
  if (hasNodePackages()) return;
  console.log('Installing the packages of the program (npm ci)...');
  // Don't use the Node from these packages: npm would replace it while it runs. No package needs its install script.
  const path = (process.env.PATH ?? '')
    .split(delimiter)
    .filter((entry) => !entry.includes(`${sep}node_modules${sep}`));
  const { status } = spawnSync('npm ci --ignore-scripts --no-audit --no-fund --loglevel=error', {
    cwd: root,
    stdio: 'inherit',
    // On Windows npm is a script, which only a shell can start.
    shell: true,
    env: { ...process.env, PATH: path.join(delimiter) },
  });
  if (status !== 0 || !hasNodePackages()) {
    fail('The packages could not be installed. Check the network and run "npm ci" yourself.');
  }
}

/**
 * Compares npm's record of the installed packages with the lock file. npm leaves out packages for other machines, but
 * also, silently, optional packages that it could not download.
 */
function hasNodePackages() {
  try {
    const installed = readPackages('node_modules/.package-lock.json');
    return Object.entries(readPackages('package-lock.json')).every(
      ([path, { version, os = [process.platform], cpu = [process.arch], libc }]) =>
        path === '' ||
        installed[path]?.version === version ||
        !os.includes(process.platform) ||
        !cpu.includes(process.arch) ||
        libc !== undefined,
    );
  } catch {
    return false;
  }
}

function readPackages(file) {
  return JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
}

async function installPrograms() {
  if (process.platform !== 'linux') return;
  const missing = Object.keys(needed)
    .filter((packages) => !needed[packages].some(isInstalled))
    .join(', ');
  if (missing === '') return;
  if (!isInstalled('apt-get')) fail(`These programs are missing. Please install them: ${missing}`);
  // One unreachable source of packages, which may not even be needed, makes the update fail. Of packages separated by "|"
  // the first one is installed that this system has. Its own updates may keep apt busy for minutes.
  const script = `apt-get update -q; apt-get satisfy -y --no-install-recommends -o DPkg::Lock::Timeout=600 "${missing}"`;
  const asRoot = process.getuid() === 0 ? [] : ['sudo'];
  const proposal = `Some programs are missing. This installs them:\n\n  sudo sh -c '${script}'\n`;
  const byHand = `If you may not use sudo, run this with the administrator's password, or ask the administrator to do it:

  su - -c '${script}'

Then start again.`;
  if (asRoot.length > 0 && !(await agrees(proposal))) fail(`${proposal}\n${byHand}`);
  const quietly = `export DEBIAN_FRONTEND=noninteractive; ${script}`;
  const [program, ...args] = [...asRoot, 'sh', '-c', quietly];
  const { status } = spawnSync(program, args, { stdio: ['ignore', 'inherit', 'inherit'] });
  if (status !== 0) fail(`\nThe programs could not be installed. ${byHand}`);
}

/** Asks in the terminal; without one the answer is no. */
async function agrees(proposal) {
  if (!process.stdin.isTTY || !process.stdout.isTTY || !isInstalled('sudo')) return false;
  // Loaded only here, because an old Node lacks it and must still be told that it is too old.
  const { createInterface } = await import('node:readline/promises');
  const terminal = createInterface({ input: process.stdin, output: process.stdout });
  // Ctrl+C and Ctrl+D close the terminal without an answer.
  const closed = new Promise((resolve) => terminal.once('close', () => resolve('no')));
  const answer = await Promise.race([terminal.question(`${proposal}\nRun it now? [Y/n] `), closed]);
  terminal.close();
  return /^(y|yes|д|да)?$/i.test(answer.trim());
}

/**
 * Unpacks a second mail server for tests, which are skipped without it. Debian allows only one installed mail server,
 * so the packages and their libraries are only unpacked.
 */
function unpackCourier() {
  const folder = join(root, 'node_modules/.courier');
  if (existsSync(folder) || !isInstalled('apt-get')) return;
  console.log('Unpacking a second mail server for the tests...');
  const unfinished = mkdtempSync(`${folder}-`);
  const run = (command, ...args) =>
    spawnSync(command, args, { cwd: unfinished, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
  const isDone = (...command) => run(...command).status === 0;
  const download = () => {
    // The libraries' names differ between versions of Debian.
    const { stdout } = run('apt-cache', 'depends', 'courier-imap');
    const libraries = [...stdout.matchAll(/^[ |]+Depends: (lib(?!c6).+)$/gm)].map(([, name]) => name);
    return isDone('apt-get', 'download', 'courier-imap', 'courier-authlib', ...libraries);
  };
  const unpack = () => readdirSync(unfinished).every((name) => isDone('dpkg-deb', '-x', name, 'unpacked'));
  if ((download() || (isDone('apt-get', 'update') && download())) && unpack()) {
    renameSync(join(unfinished, 'unpacked'), folder);
  } else {
    console.warn('It could not be had: "apt-get download courier-imap" failed.');
  }
  rmSync(unfinished, { recursive: true, force: true });
}

function isInstalled(program) {
  // Only Debian has its files at these paths.
  if (program.startsWith('/')) return existsSync(program) || !isInstalled('apt-get');
  if (program === 'chromium' && process.env.VELMORA_CHROMIUM) return existsSync(process.env.VELMORA_CHROMIUM);
  // Servers are in a folder that an ordinary user's PATH doesn't include.
  const directories = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin'];
  return directories.some((directory) => {
    try {
      accessSync(join(directory, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

function fail(message) {
  console.error(message);
  process.exit(1);
}
