import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Returns whether a program, or any file with a full path, is there. */
export function isInstalled(program) {
  // Only Debian has its files at these paths.
  if (program.startsWith('/')) return existsSync(program) || !isInstalled('apt-get');
  if (program === 'chromium' && process.env.VELMORA_CHROMIUM) return existsSync(process.env.VELMORA_CHROMIUM);
  // Servers and snaps are in folders that an ordinary user's PATH may not include.
  const directories = [...(process.env.PATH ?? '').split(delimiter), '/usr/sbin', '/snap/bin'];
  return directories.some((directory) => {
    try {
      const path = join(directory, program);
      accessSync(path, constants.X_OK);
      // KWallet before version 5.97 keeps no passwords of programs that aren't KDE's.
      if (program === 'kwalletd5') return readFileSync(path).includes('org.freedesktop.Secret');
      return program !== 'chromium-browser' || !startsMissingSnap(path);
    } catch {
      return false;
    }
  });
}

/** On Ubuntu "chromium-browser" is a script of a few lines that starts the browser from here. */
function startsMissingSnap(path) {
  const snap = '/snap/bin/chromium';
  return !existsSync(snap) && statSync(path).size < 10_000 && readFileSync(path, 'utf8').includes(snap);
}
