import type { IncomingMessage } from 'node:http';
import { createServer } from 'node:https';
import { buffer } from 'node:stream/consumers';
import { trustedCertificate } from '../mail-servers/certificate.ts';
import { serveLocally } from '../serve-locally.ts';
import { BROWSER_PATH } from './program-access.ts';

type StandIn<Service> = {
  service: Service;
  /** Gets the path with the query, and the options that `fetch` needs to repeat the request. */
  answer: (path: string, request: RequestInit) => Promise<Response>;
  /** Lets the person answer this sign-in page. False if the page belongs to another service. */
  openPage: (address: string) => boolean | Promise<boolean>;
};

/** Starts a stand-in on a port of its own, for separate programs that trust its certificate. */
export async function startLocalServer<Service>(create: (origin: string) => StandIn<Service>) {
  const server = createServer(await trustedCertificate());
  const { port, close } = await serveLocally(server);
  const origin = `https://localhost:${port}`;
  const { service, answer, openPage } = create(origin);

  async function reply(message: IncomingMessage): Promise<Response> {
    const { method = 'GET', url = '/' } = message;
    const content = await buffer(message);
    if (url === BROWSER_PATH) {
      return new Response(null, { status: (await openPage(content.toString())) ? 204 : 404 });
    }
    const body = content.length > 0 && { body: content };
    return answer(url, { method, headers: seenHeaders(message), redirect: 'manual', ...body });
  }
  server.on('request', (message, response) => {
    reply(message)
      .then(async (result) => {
        response.writeHead(result.status, Object.fromEntries(result.headers)).end(await result.bytes());
      })
      // If a reply is meant to be lost, the connection ends as in a broken network.
      .catch(() => message.socket.destroy());
  });
  return { origin, service, close, [Symbol.asyncDispose]: close };
}

function seenHeaders({ headers }: IncomingMessage): [string, string][] {
  return Object.entries(headers).flatMap(([name, value]) =>
    value === undefined || name === 'connection' ? [] : [[name, String(value)]],
  );
}
