import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer, text } from 'node:stream/consumers';
import { trustedCertificate } from '../mail-servers/certificate.ts';
import { createSyncService, type SyncService } from './sync-service.ts';

/** Where a program says which page it opens in the browser. No such path exists at the real service. */
export const BROWSER_PATH = '/browser';

/** The stand-in on a port of its own, for programs that run by themselves and trust its certificate. */
export async function startSyncServer(options: Parameters<typeof createSyncService>[0] = {}) {
  const server = createServer(await trustedCertificate());
  await once(server.listen(0, 'localhost'), 'listening');
  const { port } = server.address() as AddressInfo;
  const service = createSyncService({ ...options, origin: `https://localhost:${port}` });
  server.on('request', (request, response) => {
    // A reply that is lost on purpose ends the connection, as a broken network does.
    answer(service, request, response).catch(() => request.socket.destroy());
  });

  async function close() {
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }
  return { service, close, [Symbol.asyncDispose]: close };
}

async function answer(service: SyncService, request: IncomingMessage, response: ServerResponse) {
  const { method = 'GET', url = '/' } = request;
  if (url === BROWSER_PATH) {
    response.writeHead(service.answerSignInPage(await text(request)) ? 204 : 404).end();
    return;
  }
  const content = await buffer(request);
  const reply = await service.fetch(service.origin + url, {
    method,
    headers: seenHeaders(request),
    redirect: 'manual',
    ...(content.length > 0 && { body: content }),
  });
  response.writeHead(reply.status, Object.fromEntries(reply.headers)).end(await reply.bytes());
}

function seenHeaders({ headers }: IncomingMessage): [string, string][] {
  return Object.entries(headers).flatMap(([name, value]) =>
    value === undefined || name === 'connection' ? [] : [[name, String(value)]],
  );
}
