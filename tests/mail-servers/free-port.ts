import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ListenOptions, type Server } from 'node:net';

/**
 * Returns a free port below those that the system uses for outgoing connections. No other test gets it until this
 * process ends, so a server can use it again after a restart.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    // The test pages use higher ports.
    const port = randomInt(10_000, 20_000);
    // The system releases this socket name when the process ends.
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
