import { once } from 'node:events';
import { closeSync, openSync } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { UserError } from '../../../shared/user-error.ts';
import { within } from '../../kit/within.ts';
import { profileUnusable } from '../desktop-failures.ts';
import { takeFileLock } from '../file-lock.ts';

const LOCK = 'instance.lock';
const SOCKET = 'instance.socket';
const ANSWER_TIMEOUT = 2_000;
const ATTEMPTS = 20;

type InstanceLock = { close(): void };

/**
 * One running program per directory. The lock is one of the file system, so it holds between containers and no other
 * user can take it; the system gives it back with the process, however that ends. The holder listens on a socket
 * beside it, to learn of other starts.
 */
export async function lockInstance(
  directory: string,
  onSecondStart: () => void,
): Promise<InstanceLock | undefined> {
  try {
    await mkdir(directory, { recursive: true, mode: 0o700 });
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      const lock = takeFileLock(join(directory, LOCK));
      if (lock) return await hold(lock, directory, onSecondStart);
      if (await askToReveal(directory)) return undefined;
      await delay(50); // The holder is not listening yet, or has just ended.
    }
  } catch (cause) {
    throw profileUnusable(directory, cause);
  }
  // Over a network disk the lock is seen, but nobody can be asked.
  throw new UserError('Этот профиль уже открыт на другом компьютере. Закройте там программу и повторите.');
}

async function hold(lock: DatabaseSync, directory: string, onSecondStart: () => void): Promise<InstanceLock> {
  // Who may read the file could also lock it.
  await chmod(join(directory, LOCK), 0o600);
  // A killed holder leaves its socket, on which nobody listens any more.
  await rm(join(directory, SOCKET), { force: true });
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.end('revealed');
    onSecondStart();
  });
  const folder = openSync(directory, 'r');
  server.listen(socketPath(folder)).unref();
  // Some file systems have no sockets. Then a second start can't bring this window back.
  await once(server, 'listening').catch(() => {});
  return {
    close() {
      // Takes the socket away, which the next holder must not lose.
      server.close();
      closeSync(folder);
      lock.close();
    },
  };
}

/** The path of a socket may have no more than 107 bytes, which the one of the directory can exceed. */
const socketPath = (folder: number) => `/proc/self/fd/${folder}/${SOCKET}`;

/** False when nobody listens. A holder that is too busy to answer still holds the lock. */
async function askToReveal(directory: string): Promise<boolean> {
  const folder = openSync(directory, 'r');
  const socket = connect(socketPath(folder));
  try {
    await once(socket, 'connect');
    await within(ANSWER_TIMEOUT, once(socket, 'data'));
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
    closeSync(folder);
  }
}
