import { isInstalled } from './installed.mjs';
import { fail } from './terminal.mjs';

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
const neededBy = {
  start: { ...window, ...keyring },
  package: {},
  test: { ...window, ...servers },
  bench: { ...window, ...servers, ...yardsticks },
};

/** Installs the programs that a script of `package.json` needs, with the system's own packages. */
export async function installPrograms(script) {
  if (process.platform !== 'linux') return;
  const missing = missingPackages(neededBy[script]);
  if (missing === '') return;
  if (!isInstalled('apt-get')) fail(`These programs are missing. Please install them: ${missing}`);
  const { installWithApt } = await import('./apt.mjs');
  const isDone = await installWithApt(missing);
  if (isDone && missingPackages(neededBy[script]) === '') return;
  if (missingPackages(window) !== '' && isInstalled('snap')) {
    fail(`
The browser is still missing. On Ubuntu it comes from the snap store, which could not be reached. Check the network and type

  sudo snap install chromium

Then start again.`);
  }
  fail(
    '\nThe programs could not be installed. The lines above say why. Check the network and the free space on the disk, and start again.',
  );
}

function missingPackages(needed) {
  return Object.keys(needed)
    .filter((packages) => !needed[packages].some(isInstalled))
    .join(', ');
}
