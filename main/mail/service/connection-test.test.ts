/*
 * Runs `testConnection` against local servers and compares the exact messages that users see. One
 * working IMAP and one working SMTP server serve all tests, and each test replaces only the server
 * that should fail. Since IMAP is checked first, an SMTP failure can be seen only while the IMAP
 * half works. `failure` turns a rejected check into its message.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { SMTPServer } from 'smtp-server';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PasswordAccount } from '../../../shared/accounts/account.ts';
import type { ServerConfig } from '../../../shared/accounts/presets.ts';
import { createCertificate } from '../../../tests/mail-servers/certificate.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { freePort } from '../../../tests/mail-servers/free-port.ts';
import { type Smtp, startSmtp } from '../../../tests/mail-servers/smtp.ts';
import { serveLocally } from '../../../tests/serve-locally.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { createImapClient } from '../imap/create-imap-client.ts';
import { testConnection } from './connection-test.ts';
import { mailServiceContext } from './mail-service-context.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const context = mailServiceContext();

let imap: Dovecot;
let smtp: Smtp;
beforeAll(async () => {
  imap = await startDovecot({ users: [user] });
  smtp = await startSmtp({ users: [user] });
});
afterAll(async () => {
  await imap.close();
  await smtp.close();
});

/**
 * The changes come last, so they replace the working servers or the password from `testAccount`.
 */
const account = (changes: Partial<PasswordAccount> = {}) => ({
  ...testAccount(user, imap, smtp),
  ...changes,
});
/**
 * TLS from the start by default; `false` stands for STARTTLS, which the expected messages also
 * name.
 */
const at = (port: number, secure = true): ServerConfig => ({ host: 'localhost', port, secure });
/**
 * A check that passes unexpectedly gives 'no failure', so the comparison fails with a readable
 * difference.
 */
const failure = (changes: Partial<PasswordAccount>, used = context) =>
  testConnection(used, account(changes)).then(
    () => 'no failure',
    (error: Error) => error.message,
  );

test('a working account passes, and the result has no password', async () => {
  const answer = await testConnection(context, account());
  expect(answer).toMatchObject({ ok: true, account: { email: user.email } });
  // Searches the whole answer as text, so the password would be found at any depth.
  expect(JSON.stringify(answer)).not.toContain(user.password);
});

test('a wrong password names the server, not the password, and SMTP is not tried', async () => {
  // The SMTP server is unusable too. The expected IMAP message shows that the check ended before
  // reaching it.
  const wrong = testConnection(context, account({ password: 'wrong', smtp: at(1) }));
  await expect(wrong).rejects.toMatchObject({
    code: 'MAIL_CONNECTION_CHECK',
    authenticationFailed: true,
    message: `IMAP localhost:${imap.port} (TLS): сервер отклонил вход. Проверьте имя пользователя, пароль и доступ к IMAP.`,
  });
});

test('an SMTP server that announces no sign-in must still accept the password', async () => {
  // `await using` closes this server at the end of the test, even if an expectation fails.
  await using relay = await startSmtp({ users: [user], knowsSignIn: false });
  expect(await failure({ smtp: at(relay.port) })).toBe(
    `SMTP localhost:${relay.port} (TLS): сервер отклонил вход. Проверьте имя пользователя, пароль и разрешение на отправку через SMTP.`,
  );
});

test('a port where nobody listens', async () => {
  // The port was free a moment ago and nothing has been started on it, so connections to it are
  // refused.
  const port = await freePort();
  const reason = 'не удалось соединиться с сервером. Проверьте порт и доступ к рабочей сети.';
  expect(await failure({ imap: at(port) })).toBe(`IMAP localhost:${port} (TLS): ${reason}`);
  expect(await failure({ smtp: at(port, false) })).toBe(`SMTP localhost:${port} (STARTTLS): ${reason}`);
});

test('a host that does not exist', async () => {
  const reason = 'не удалось найти сервер по имени. Проверьте адрес и подключение к рабочей сети или VPN.';
  // The top-level domain `.invalid` is reserved and never resolves, so the test doesn't depend on
  // a real host.
  const server = { host: 'imap.velmora.invalid', port: 993, secure: true };
  expect(await failure({ imap: server })).toBe(`IMAP imap.velmora.invalid:993 (TLS): ${reason}`);
  expect(await failure({ smtp: server })).toBe(`SMTP imap.velmora.invalid:993 (TLS): ${reason}`);
});

test('an untrusted certificate', async () => {
  // Both servers get the same new certificate, separate from those of the shared servers. The
  // second check keeps the working IMAP server, so that the SMTP certificate is reached.
  const certificate = await createCertificate();
  await using badImap = await startDovecot({ users: [user], certificate });
  await using badSmtp = await startSmtp({ users: [user], certificate });
  const reason =
    'не удалось проверить сертификат. Уточните имя сервера и настройки доверия у администратора.';
  expect(await failure({ imap: at(badImap.port) })).toBe(`IMAP localhost:${badImap.port} (TLS): ${reason}`);
  expect(await failure({ smtp: at(badSmtp.port) })).toBe(`SMTP localhost:${badSmtp.port} (TLS): ${reason}`);
});

test('a server that accepts the connection and stays silent', async () => {
  // A plain TCP server without a handler: it accepts connections but never sends a greeting or a
  // TLS answer.
  await using silent = await serveLocally(createServer());
  const { port } = silent;
  // The real timeout is 20 s; the test uses a shorter one.
  const quick = mailServiceContext({
    // Both factories pass the settings on and replace only the timeouts, so the rest of the
    // connection code runs as usual.
    createImap: (settings, provider) => createImapClient({ ...settings, connectionTimeout: 300 }, provider),
    createTransport: (options) =>
      context.createTransport({ ...options, connectionTimeout: 300, greetingTimeout: 300 }),
  });
  const late = 'сервер не ответил вовремя. Проверьте адрес, порт и доступ к рабочей сети.';
  expect(await failure({ imap: at(port) }, quick)).toBe(`IMAP localhost:${port} (TLS): ${late}`);
  // With TLS from the start, SMTP fails in the handshake, and `failureReason` tests for TLS
  // problems before timeouts. With STARTTLS the client first waits for the plain greeting, so the
  // same silence is reported as a late answer.
  const mode = 'не удалось установить TLS. Сверьте порт и режим шифрования с настройками сервера.';
  expect(await failure({ smtp: at(port) }, quick)).toBe(`SMTP localhost:${port} (TLS): ${mode}`);
  expect(await failure({ smtp: at(port, false) }, quick)).toBe(`SMTP localhost:${port} (STARTTLS): ${late}`);
});

test('an SMTP server without STARTTLS is refused before the password is sent', async () => {
  // The server below would accept any password over an unencrypted connection. Only the client's
  // own refusal can keep this flag `false`.
  let receivedPassword = false;
  const plain = new SMTPServer({
    hideSTARTTLS: true,
    disabledCommands: ['STARTTLS'],
    allowInsecureAuth: true,
    onAuth(_auth, _session, callback) {
      receivedPassword = true;
      callback(null, { user: 'anyone' });
    },
  });
  // Port 0 lets the system choose a free port, which is known only after the server is listening.
  await once(plain.listen(0, '127.0.0.1'), 'listening');
  const { port } = plain.server.address() as AddressInfo;
  expect(await failure({ smtp: at(port, false) })).toBe(
    `SMTP localhost:${port} (STARTTLS): не удалось установить STARTTLS. Сверьте порт и режим шифрования с настройками сервера.`,
  );
  // The message alone wouldn't prove this: the check could also have failed after sending the
  // password.
  expect(receivedPassword).toBe(false);
  await new Promise<void>((resolve) => plain.close(resolve));
});

test('cancelling ends the check at once with the reason for it', async () => {
  const reason = new Error('Отменено');
  const cancelled = new AbortController();
  // The server cancels the check as soon as a client connects, so the signal arrives in the middle
  // of the SMTP step and not before it.
  await using silent = await serveLocally(createServer(() => cancelled.abort(reason)));
  const check = testConnection(context, account({ smtp: at(silent.port) }), undefined, cancelled.signal);
  // `toBe` demands the very same error object, so a reason wrapped in a connection error would
  // fail the test.
  await expect(check).rejects.toBe(reason);
});
