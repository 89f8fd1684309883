import { connect, type TLSSocket } from 'node:tls';
import type { ImapTransport } from 'imapflow';

/** The last TLS session of each server. It spares the next connection the exchange of certificates. */
const tlsSessions = new Map<string, Buffer>();

export const tlsTransport: ImapTransport = {
  connect({ host, port, servername, tls }, onConnect) {
    const server = `${host}:${port}`;
    const session = tlsSessions.get(server);
    const socket: TLSSocket = connect({
      ...tls,
      host,
      port,
      ...(servername && { servername }),
      ...(session && { session }),
    });
    // Otherwise the system holds a question back until the server has confirmed the one before it.
    socket.setNoDelay(true);
    socket.once('secureConnect', onConnect);
    socket.on('session', (offered) => {
      if (socket.authorized) tlsSessions.set(server, offered);
    });
    return socket;
  },
};
