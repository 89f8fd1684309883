import { connect, createServer } from 'node:net';
import { serveLocally } from '../serve-locally.ts';

const TICK_MS = 50;

/** Starts a proxy to a server that passes on only this many bytes per second in each direction. */
export async function startSlowLine(server: { port: number }, bytesPerSecond: number) {
  const relay = createServer((client) => {
    const upstream = connect(server.port, '127.0.0.1');
    for (const [from, to] of [
      [client, upstream],
      [upstream, client],
    ] as const) {
      from.on('error', () => {});
      const timer = setInterval(() => {
        const waiting = Math.min(from.readableLength, (bytesPerSecond * TICK_MS) / 1000);
        // `read()` without data asks the stream for more.
        const piece = from.read(waiting) as Buffer | null;
        if (piece && to.writable) to.write(piece);
      }, TICK_MS);
      from.once('close', () => {
        clearInterval(timer);
        to.destroy();
      });
    }
  });
  return { host: 'localhost', ...(await serveLocally(relay)) };
}
