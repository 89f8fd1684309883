import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo, Socket } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { SMTPServer, type SMTPServerSession } from 'smtp-server';
import { type Certificate, trustedCertificate } from './certificate.ts';
import type { Dovecot, MailUser } from './dovecot.ts';

type OwnCopies = { folder: string; afterMs: number };
type SentMail = { from: string; to: string[]; source: Buffer };

/**
 * Starts a real SMTP server for a test. Mail for a mailbox of `deliverTo` is stored there, and `received` holds
 * everything accepted. Its answers can be changed at any time: `smtp.onMessage = 'hang'`.
 */
export async function startSmtp(options: {
  users: readonly MailUser[];
  /** If false, connections begin in plain text, and STARTTLS is required before a password. */
  secure?: boolean;
  knowsSignIn?: boolean;
  deliverTo?: Dovecot;
  /**
   * Stores copies of sent letters in this folder, as Outlook does: some seconds later, and with another Message-ID.
   * Most servers leave that to the mail program.
   */
  ownCopies?: OwnCopies;
  /** Called with every accepted letter, for recipients elsewhere. */
  passOn?: (mail: SentMail) => void;
  certificate?: Certificate;
}) {
  const { secure = true, knowsSignIn = true, deliverTo, ownCopies, passOn, users } = options;
  const certificate = options.certificate ?? (await trustedCertificate());
  const sockets = new Set<Socket>();
  const behaviour = {
    /**
     * The reaction to a complete message. "drop" accepts it and closes the connection without an answer; "hang"
     * accepts it and never answers; "drip" begins an answer and never ends it.
     */
    onMessage: 'accept' as 'accept' | 'refuse' | 'drop' | 'hang' | 'drip',
    refusedRecipients: new Set<string>(),
    received: [] as SentMail[],
    /** How often it has refused a password or token. */
    refusedSignIns: 0,
  };

  const server = new SMTPServer({
    secure,
    cert: certificate.cert,
    key: certificate.key,
    authMethods: ['PLAIN', 'LOGIN', 'XOAUTH2'],
    disabledCommands: knowsSignIn ? [] : ['AUTH'],
    disableReverseLookup: true,
    closeTimeout: 1,
    onAuth({ method, username, password, accessToken }, _session, callback) {
      const known = users.some((user) => {
        if (user.email !== username) return false;
        if (method === 'XOAUTH2') return user.accessTokens?.accept(accessToken ?? '') === true;
        return user.password === password;
      });
      if (known && username) callback(null, { user: username });
      else {
        behaviour.refusedSignIns += 1;
        callback(refusal(535, 'Authentication credentials invalid'));
      }
    },
    onRcptTo({ address }, _session, callback) {
      const refused = behaviour.refusedRecipients.has(address);
      callback(refused ? refusal(550, 'No such mailbox') : null);
    },
    onData(stream, session, callback) {
      buffer(stream)
        .then((source) => takeMessage(source, session, callback))
        .catch(callback);
    },
  });

  async function takeMessage(source: Buffer, session: SMTPServerSession, answer: (error?: Error) => void) {
    if (behaviour.onMessage === 'refuse') return answer(refusal(554, 'Message refused'));
    const { mailFrom, rcptTo } = session.envelope;
    const to = rcptTo.map(({ address }) => address);
    const mail = { from: mailFrom ? mailFrom.address : '', to, source };
    behaviour.received.push(mail);
    passOn?.(mail);
    if (ownCopies) fileOwnCopy(mail, ownCopies).catch(() => {});
    for (const address of to) {
      if (users.some(({ email }) => email === address)) {
        await deliverTo?.addMessages(address, 'INBOX', [{ source }]);
      }
    }
    if (behaviour.onMessage === 'accept') answer();
    if (behaviour.onMessage === 'drip') drip(session);
    if (behaviour.onMessage === 'drop') {
      for (const socket of sockets) if (socket.remotePort === session.remotePort) socket.destroy();
    }
  }

  async function fileOwnCopy({ from, source }: SentMail, { folder, afterMs }: OwnCopies) {
    await pause(afterMs, undefined, { ref: false });
    const renamed = source
      .toString('latin1')
      .replace(
        /^Message-ID: (.*)$/im,
        (_, id) => `Message-ID: <${randomUUID()}@outlook.com>\r\nX-Microsoft-Original-Message-ID: ${id}`,
      );
    if (server.server.listening) {
      await deliverTo?.addMessages(from, folder, [{ source: Buffer.from(renamed, 'latin1'), read: true }]);
    }
  }

  async function drip({ id }: SMTPServerSession) {
    const connection = [...server.connections].find((other) => other.id === id);
    if (!connection) return;
    for (; server.connections.has(connection); await pause(20))
      connection._socket.write('250-One moment\r\n');
  }

  async function close() {
    const closed = new Promise<void>((resolve) => server.close(resolve));
    for (const socket of sockets) socket.destroy();
    await closed;
  }

  // Tests also disconnect clients in the middle of a letter.
  server.on('error', () => {});
  server.server.on('connection', (socket: Socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.server.address() as AddressInfo;
  return Object.assign(behaviour, { host: 'localhost', port, secure, close, [Symbol.asyncDispose]: close });
}
export type Smtp = Awaited<ReturnType<typeof startSmtp>>;

function refusal(responseCode: number, message: string): Error {
  return Object.assign(new Error(message), { responseCode });
}
