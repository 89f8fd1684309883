import { once } from 'node:events';
import { closeSync, openSync } from 'node:fs';
import { chmod, mkdir, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { UserError } from '../../../shared/user-error.ts';
import { waitAtMost } from '../../kit/waiting/wait-at-most.ts';
import { profileUnusable } from '../desktop-failures.ts';
import { takeFileLock } from '../file-lock.ts';

const LOCK = 'instance.lock';
const SOCKET = 'instance.socket';
const ANSWER_TIMEOUT = 2_000;
const ATTEMPTS = 20;

type InstanceLock = { close(): void };

/**
 * Allows one running instance per directory. The lock belongs to the file system, so it works across containers and no other
 * user can take it. The system releases it when the process ends. The holder listens on a socket beside it for other starts.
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
  // On a network disk, the lock is visible but its holder can't be reached.
  throw new UserError('Этот профиль уже открыт на другом компьютере. Закройте там программу и повторите.');
}

async function hold(lock: DatabaseSync, directory: string, onSecondStart: () => void): Promise<InstanceLock> {
  // Users who can read the file could also lock it.
  await chmod(join(directory, LOCK), 0o600);
  // A killed holder leaves its socket behind.
  await rm(join(directory, SOCKET), { force: true });
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.end('revealed');
    onSecondStart();
  });
  const folder = openSync(directory, 'r');
  server.listen(socketPath(folder)).unref();
  // Some file systems don't support sockets. Then a second start can't show this window.
  await once(server, 'listening').catch(() => {});
  return {
    close() {
      // Deletes the socket, so this must happen before the lock is released and the next holder creates its own.
      server.close();
      closeSync(folder);
      lock.close();
    },
  };
}

/** Avoids the limit of 107 bytes for a socket's path, which the directory's path may exceed. */
const socketPath = (folder: number) => `/proc/self/fd/${folder}/${SOCKET}`;

/** Returns false if nothing listens on the socket. A holder that is too busy to answer still counts. */
async function askToReveal(directory: string): Promise<boolean> {
  const folder = openSync(directory, 'r');
  const socket = connect(socketPath(folder));
  try {
    await once(socket, 'connect');
    await waitAtMost(ANSWER_TIMEOUT, once(socket, 'data'));
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
    closeSync(folder);
  }
}
