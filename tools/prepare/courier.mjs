import { spawnSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isInstalled } from './installed.mjs';

/**
 * Unpacks a second mail server for tests, which are skipped without it. Debian allows only one installed mail server,
 * so the packages and their libraries are only unpacked.
 */
export function unpackCourier(root) {
  const folder = join(root, 'node_modules/.courier');
  if (existsSync(folder) || !isInstalled('apt-get')) return;
  console.log('Unpacking a second mail server for the tests...');
  const unfinished = mkdtempSync(`${folder}-`);
  const run = (command, ...args) =>
    spawnSync(command, args, { cwd: unfinished, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
  const isDone = (...command) => run(...command).status === 0;
  const download = () => {
    // The libraries' names differ between versions of Debian, and the word "Depends" between languages.
    const { stdout } = run('env', 'LC_ALL=C', 'apt-cache', 'depends', 'courier-imap');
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
