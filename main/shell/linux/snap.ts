import { realpathSync } from 'node:fs';
import { basename } from 'node:path';

/** On Ubuntu the browser is a snap: a link to the program "snap", which starts the snap with the link's name. */
export function isSnap(browser: string): boolean {
  try {
    return basename(realpathSync(browser)) === 'snap';
  } catch {
    return false;
  }
}

const WITH_PIPES = 'exec "$@" 3< <(exec cat <&3) 4> >(exec cat >&4) 2> >(exec cat >&2)';

/**
 * Node's pipes are sockets. AppArmor lets no snap inherit a socket, so the browser would find /dev/null in their place.
 * This command connects it through real pipes.
 */
export const withPipes = (command: readonly string[]) => ['/bin/bash', '-c', WITH_PIPES, 'bash', ...command];
