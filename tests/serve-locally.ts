import { once } from 'node:events';
import type { AddressInfo, Server, Socket } from 'node:net';

/** Starts any kind of server on a free local port. Closing it also ends its open connections. */
export async function serveLocally(server: Server) {
  const sockets = new Set<Socket>();
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;

  async function close() {
    for (const socket of sockets) socket.destroy();
    server.close();
    await once(server, 'close');
  }
  return { port, close, [Symbol.asyncDispose]: close };
}
