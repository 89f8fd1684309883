import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, realpath } from 'node:fs/promises';
import { connect, createServer, type Server } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { errorCode } from '../../../shared/user-error.ts';

const ANSWER_TIMEOUT = 2_000;
const ATTEMPTS = 20;

/**
 * One running program per directory. The lock is a socket without a file, named after the directory: the system
 * takes it away with the process, however that ends, so a killed program never blocks the next start.
 */
export async function lockInstance(
  directory: string,
  onSecondStart: () => void,
): Promise<Server | undefined> {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const key = `${process.getuid?.()}:${await realpath(directory)}`;
  const name = `\0velmora-mail-${createHash('sha256').update(key).digest('hex')}`;
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const server = await listen(name, onSecondStart);
    if (server) return server;
    if (await askToReveal(name)) return undefined;
    await delay(50); // The holder has just ended; its name is free in a moment.
  }
  return undefined;
}

async function listen(name: string, onSecondStart: () => void): Promise<Server | undefined> {
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.end('revealed');
    onSecondStart();
  });
  try {
    server.listen(name);
    await once(server, 'listening');
    return server.unref();
  } catch (error) {
    if (errorCode(error) === 'EADDRINUSE') return undefined;
    throw error;
  }
}

/** False when nobody holds the name any more. A holder that is too busy to answer still holds it. */
async function askToReveal(name: string): Promise<boolean> {
  const socket = connect(name);
  try {
    await once(socket, 'connect');
    await Promise.race([once(socket, 'data'), delay(ANSWER_TIMEOUT, undefined, { ref: false })]);
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
