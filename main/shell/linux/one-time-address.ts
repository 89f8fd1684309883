import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** As long as a sign-in may take, because the browser may have to start first. */
const UNUSED_MS = 180_000;
/**
 * The administrator can read everything anyway. If the browser belongs to another system, as under WSL, its requests
 * come from this user.
 */
const ADMINISTRATOR = 0;

/**
 * Returns a local address that redirects to `target` once. All users of the computer can read the command lines of
 * programs, so a secret address must not be there. The local address doesn't work for other users.
 */
export async function oneTimeAddress(target: string): Promise<string> {
  // Loaded only here, like all modules that the program's start doesn't need.
  const { createServer } = await import('node:http');
  const path = `/${crypto.randomUUID()}`;
  const server = createServer(async ({ method, url, socket }, response) => {
    const isMeant = method === 'GET' && url === path && (await isOwnRequest(socket));
    if (!isMeant || !server.listening) return void response.writeHead(404, { Connection: 'close' }).end();
    server.close();
    const headers = { Location: target, 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' };
    response.writeHead(302, { ...headers, Connection: 'close' }).end();
  });
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  setTimeout(() => server.close(), UNUSED_MS).unref();
  const { port } = server.address() as { port: number };
  return `http://127.0.0.1:${port}${path}`;
}

/** The state of an open connection in the system's tables, which list closed ones as the administrator's. */
const OPEN = '01';

/** Returns whether the other end of a local connection belongs to this user. Only the system knows that. */
async function isOwnRequest({ remoteAddress, remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  // Another user can take the same port at another local address.
  if (remoteAddress !== '127.0.0.1') return false;
  const tables = await Promise.all(
    ['/proc/net/tcp', '/proc/net/tcp6'].map((table) => readFile(table, 'utf8').catch(() => '')),
  );
  const place = (port: number) => `0100007F:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  for (const line of tables.join('\n').split('\n')) {
    const [, from = '', to = '', state, , , , owner] = line.trim().split(/\s+/);
    if (state !== OPEN || !from.endsWith(place(remotePort)) || !to.endsWith(place(localPort))) continue;
    return [process.getuid?.(), ADMINISTRATOR].includes(Number(owner));
  }
  return false;
}
