import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

const TICK_MS = 50;

/** A line to a server that carries only so many bytes a second each way. */
export async function startSlowLine(server: { port: number }, bytesPerSecond: number) {
  const sockets = new Set<Socket>();
  const relay = createServer((client) => {
    const upstream = connect(server.port, '127.0.0.1');
    for (const [from, to] of [
      [client, upstream],
      [upstream, client],
    ] as const) {
      sockets.add(from);
      from.on('error', () => {});
      const timer = setInterval(() => {
        const waiting = Math.min(from.readableLength, (bytesPerSecond * TICK_MS) / 1000);
        // Reading nothing asks for more.
        const piece = from.read(waiting) as Buffer | null;
        if (piece && to.writable) to.write(piece);
      }, TICK_MS);
      from.once('close', () => {
        clearInterval(timer);
        to.destroy();
      });
    }
  });
  await once(relay.listen(0, '127.0.0.1'), 'listening');

  async function close() {
    for (const socket of sockets) socket.destroy();
    relay.close();
    await once(relay, 'close');
  }
  return { host: 'localhost', port: (relay.address() as AddressInfo).port, [Symbol.asyncDispose]: close };
}
