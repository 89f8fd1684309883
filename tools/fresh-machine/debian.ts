import { execFileSync } from 'node:child_process';
import { copyFileSync, cpSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const SUITES: Record<string, string> = { 12: 'bookworm', 13: 'trixie' };

/**
 * What Ubuntu 22.04 and 24.04 offer, which is too old, and the oldest supported release of each later version, with its own
 * npm.
 */
const NODES: Record<string, string> = {
  12: '12.22.9/8.5.1',
  18: '18.19.1/9.2.0',
  20: '20.19.0/10.8.2',
  22: '22.12.0/10.9.0',
  24: '24.0.0/11.3.0',
};
/** Where an administrator adds certificates, such as that of a network that inspects connections. */
const ADDED_CERTIFICATES = '/usr/local/share/ca-certificates';
/** The password of both ordinary users. */
export const PASSWORD = 'secret';

export const DEBIAN_VERSIONS = Object.keys(SUITES);
export const NODE_VERSIONS = Object.keys(NODES);

const run = (command: string, ...args: string[]) => execFileSync(command, args, { stdio: 'inherit' });

/** A minimal Debian that trusts the same certificates as this computer. */
export function debianRoot(folder: string, version: string): string {
  const root = downloadedRoot(folder, version);
  // Those of this computer may have changed since the download.
  if (existsSync(ADDED_CERTIFICATES)) {
    cpSync(ADDED_CERTIFICATES, join(root, ADDED_CERTIFICATES), { recursive: true });
  }
  run('chroot', root, 'update-ca-certificates', '--fresh');
  return root;
}

/**
 * The files of a minimal Debian, downloaded once. Of its ordinary users, "person" may use `sudo` and "guest" may not. It
 * can start a session bus, as any desktop does.
 */
function downloadedRoot(folder: string, version: string): string {
  const root = join(folder, `debian-${version}`);
  if (existsSync(root)) return root;
  const suite = SUITES[version];
  if (!suite) throw new Error(`There is Debian ${DEBIAN_VERSIONS.join(' and ')} to choose from.`);
  const unfinished = `${root}-unfinished`;
  rmSync(unfinished, { recursive: true, force: true });
  run('debootstrap', '--variant=minbase', '--include=ca-certificates,dbus-daemon,sudo', suite, unfinished);
  for (const file of ['hosts', 'resolv.conf']) copyFileSync(`/etc/${file}`, join(unfinished, 'etc', file));
  for (const user of ['person', 'guest']) {
    run('chroot', unfinished, 'useradd', '--create-home', '--shell', '/bin/bash', user);
    execFileSync('chroot', [unfinished, 'chpasswd'], { input: `${user}:${PASSWORD}` });
  }
  run('chroot', unfinished, 'usermod', '--append', '--groups', 'sudo', 'person');
  run('chroot', unfinished, 'apt-get', 'update', '-q');
  renameSync(unfinished, root);
  return root;
}

/** Returns a folder with `bin/node` and `bin/npm`. The npm version can be given too: "20.19.2/9.2.0". */
export function nodeFolder(folder: string, version: string): string {
  const [node, npm] = (NODES[version] ?? version).split('/');
  if (!npm) throw new Error(`Node ${version} needs its npm: "20.19.2/9.2.0".`);
  const installed = join(folder, `debian-node-${node}-npm-${npm}`);
  if (existsSync(installed)) return installed;
  const unfinished = `${installed}-unfinished`;
  mkdirSync(unfinished, { recursive: true });
  const name = `node-linux-${process.arch}`;
  const packages = [`${name}@${node}`, `npm@${npm}`];
  run('npm', 'install', '--global', '--ignore-scripts', '--prefix', unfinished, ...packages);
  const start = join(unfinished, 'bin/node');
  rmSync(start);
  // Debian builds its Node so that it trusts the system's certificates. This one must be told.
  const program = `${installed}/lib/node_modules/${name}/bin/node`;
  writeFileSync(start, `#!/bin/sh\nexec ${program} --use-openssl-ca "$@"\n`, { mode: 0o755 });
  renameSync(unfinished, installed);
  return installed;
}
