import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { createServer as createSocketServer } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { createServer, type TLSSocket } from 'node:tls';
import { startOwned, temporaryFolder } from '../owned-process.ts';
import { serveLocally } from '../serve-locally.ts';
import { trustedCertificate } from './certificate.ts';

const installed = join(import.meta.dirname, '../../node_modules/.courier');
const program = join(installed, 'usr/bin/imapd');
/** `tools/prepare/courier.mjs` unpacks Courier on systems with Debian's packages. */
export const hasCourier = existsSync(program);

const ENVIRONMENT = {
  LD_LIBRARY_PATH: ['usr/lib', 'usr/lib/x86_64-linux-gnu', 'usr/lib/aarch64-linux-gnu']
    .map((path) => join(installed, path))
    .join(':'),
  AUTHENTICATED: 'user',
  AUTHADDR: 'user',
  IMAP_CAPABILITY:
    'IMAP4rev1 UIDPLUS CHILDREN NAMESPACE THREAD=ORDEREDSUBJECT THREAD=REFERENCES SORT QUOTA IDLE',
  TCPREMOTEIP: '127.0.0.1',
  IMAP_USELOCKS: '0',
};

/**
 * Starts Courier, a mail server that differs from Dovecot: all folders are below the inbox, it has no MOVE, and its
 * refusals have no codes. It has one empty mailbox, which any password opens.
 */
export async function startCourier() {
  const { path: home, remove } = temporaryFolder('courier');
  for (const part of ['cur', 'new', 'tmp']) await mkdir(join(home, 'Maildir', part), { recursive: true });
  const fileWatch = await startFileWatch();
  const { cert, key } = await trustedCertificate();

  const server = createServer({ cert, key }, (socket) => {
    socket.on('error', () => {});
    socket.write('* OK Ready.\r\n');
    void signIn(socket);
  });

  /** Signing in is the task of another program; Courier itself starts after it. */
  async function signIn(socket: TLSSocket) {
    const [line] = await once(socket, 'data');
    const [tag, command] = String(line).split(' ');
    if (command !== 'LOGIN') {
      socket.write(`* CAPABILITY IMAP4rev1\r\n${tag} OK\r\n`);
      await signIn(socket);
      return;
    }
    const environment = { ...process.env, ...ENVIRONMENT, GAM_CLIENT_ID: fileWatch.id };
    const session = startOwned('env', ['-C', home, program, 'Maildir'], environment);
    session.stdin.on('error', () => {});
    let greeting = '';
    while (!greeting.includes('PREAUTH')) greeting += await once(session.stdout, 'data');
    socket.write(`${tag} OK LOGIN Ok.\r\n`);
    socket.pipe(session.stdin);
    session.stdout.pipe(socket);
  }
  const served = await serveLocally(server);

  async function close() {
    await served.close();
    fileWatch.close();
    await remove();
  }
  return { host: 'localhost', port: served.port, [Symbol.asyncDispose]: close };
}

/**
 * Courier waits more than a second for a service that reports changed files. This one accepts the connection and
 * reports nothing.
 */
async function startFileWatch() {
  const id = randomUUID();
  const service = createSocketServer((client) => {
    client.on('error', () => {});
    client.write('\0');
  });
  // Courier's library pads the socket's name to the full length of an address.
  const name = `\0/tmp/fam-${userInfo().username}-${id}`.padEnd(108, '\0');
  await once(service.listen(name), 'listening');
  return { id, close: () => service.unref().close() };
}
