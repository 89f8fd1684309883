import { connect, type TLSSocket } from 'node:tls';
import type { ImapTransport } from 'imapflow';

/** The last TLS session of each server. Reusing it saves the certificate exchange. */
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
    // Without this, the system delays a command until the server has confirmed the previous one.
    socket.setNoDelay(true);
    socket.once('secureConnect', onConnect);
    socket.on('session', (offered) => {
      if (socket.authorized) tlsSessions.set(server, offered);
    });
    return socket;
  },
};
