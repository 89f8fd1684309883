import { connect, type Socket } from 'node:net';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { directAccount } from '../service/direct-account.ts';
import { credentials } from '../service/mail-connection.ts';
import type { MailServiceContext } from '../service/mail-service-context.ts';
import { SERVER_PATIENCE } from '../service/server-settings.ts';
import type { SmtpTransport } from './smtp-transport.ts';

type SocketTarget = { host: string; port: number; connectionTimeout: number; progressTimeout: number };

/** Connects to the SMTP server. The connection always uses TLS and is opened by this program, not by the library. */
export async function smtpTransport(
  context: MailServiceContext,
  input: MailAccount,
  accessToken?: string,
  signal?: AbortSignal,
): Promise<SmtpTransport> {
  const account = directAccount(input);
  const { host, port, secure } = account.smtp;
  const login = await credentials(context, account, accessToken);
  const target = { host, port, ...SERVER_PATIENCE };
  return context.createTransport({
    host,
    port,
    secure,
    requireTLS: !secure,
    auth: 'accessToken' in login ? { type: 'OAuth2', ...login } : login,
    // Without this, a server that announces no sign-in would never check the password, and every test would succeed.
    forceAuth: true,
    tls: { minVersion: 'TLSv1.2', rejectUnauthorized: true },
    ...SERVER_PATIENCE,
    disableFileAccess: true,
    disableUrlAccess: true,
    logger: false,
    debug: false,
    getSocket(_options, callback) {
      connectSmtpSocket(target, signal).then(
        (connection) => callback(null, { connection }),
        (error: Error) => callback(error, undefined),
      );
    },
  });
}

/**
 * Opens the socket with the system's resolver. The SMTP library queries DNS servers directly, which don't know names
 * in a company network behind a VPN or in the hosts file.
 */
function connectSmtpSocket(target: SocketTarget, signal?: AbortSignal): Promise<Socket> {
  const { host, port, connectionTimeout, progressTimeout } = target;
  const { promise, resolve, reject } = Promise.withResolvers<Socket>();
  if (signal?.aborted) return Promise.reject(signal.reason);
  const socket = connect({ host, port });
  const cancel = () => {
    reject(signal?.reason);
    socket.destroy();
  };
  const timer = setTimeout(() => {
    const message = `Истекло время подключения к SMTP-серверу ${host}`;
    reject(Object.assign(new Error(message), { code: 'ETIMEDOUT', timeoutType: 'CONNECT_TIMEOUT' }));
    socket.destroy();
  }, connectionTimeout);
  signal?.addEventListener('abort', cancel, { once: true });
  socket.once('error', reject);
  socket.once('connect', () => {
    clearTimeout(timer);
    socket.off('error', reject);
    endWithoutProgress(socket, progressTimeout);
    resolve(socket);
  });
  socket.once('close', () => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
  });
  return promise;
}

const CHECKS = 4;

/**
 * Closes a connection on which the server keeps responding but never finishes. While the sending makes progress, this
 * side has data to write.
 */
function endWithoutProgress(socket: Socket, progressTimeout: number): void {
  let written = 0;
  let quietChecks = 0;
  const timer = setInterval(() => {
    quietChecks = socket.bytesWritten > written ? 0 : quietChecks + 1;
    written = socket.bytesWritten;
    if (quietChecks === CHECKS) socket.destroy();
  }, progressTimeout / CHECKS);
  socket.once('close', () => clearInterval(timer));
}
