import { realpathSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';

/** On Ubuntu the browser is a snap: a link to the program "snap", which starts the snap with the link's name. */
export function isSnap(browser: string): boolean {
  try {
    return basename(realpathSync(browser)) === 'snap';
  } catch {
    return false;
  }
}

const PIPES = '3< <(exec cat <&3) 4> >(exec cat >&4) 2> >(exec cat >&2)';
// The user's systemd has to start a snap, and it is only on this bus. The sandbox and some sessions have another one.
const START = `DBUS_SESSION_BUS_ADDRESS=unix:path=/run/user/$UID/bus exec "$@" ${PIPES}`;

/**
 * Node's pipes are sockets. AppArmor lets no snap inherit a socket, so the browser would find /dev/null in their place.
 * This command connects it through real pipes.
 */
export const withPipes = (command: readonly string[]) => ['/bin/bash', '-c', START, 'bash', ...command];

/** A snap replaces TMPDIR, but its bash scripts read this file before they start the browser. */
export async function keepTemporaryFolder(folder: string): Promise<NodeJS.ProcessEnv> {
  const file = join(folder, 'environment');
  await writeFile(file, `export TMPDIR=${folder}\n`);
  return { BASH_ENV: file };
}
