import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ListenOptions, type Server } from 'node:net';

/**
 * A free port below those that the system gives to outgoing connections. Until this process ends no other test is given
 * it, so that a server finds it free at its start and again when it is restarted.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    // The test pages lie above.
    const port = randomInt(10_000, 20_000);
    // A name that the system gives up by itself with this process.
    const claim = await listen({ path: `\0velmora-test-port-${port}` });
    const server = claim && (await listen({ port, host: '127.0.0.1' }));
    claim?.unref();
    if (!server) continue;
    server.close();
    await once(server, 'close');
    return port;
  }
}

async function listen(place: ListenOptions): Promise<Server | undefined> {
  const server = createServer().listen(place);
  return once(server, 'listening').then(
    () => server,
    () => undefined,
  );
}
