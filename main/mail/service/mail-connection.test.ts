import { expect, onTestFinished, test, vi } from 'vitest';
import type { MailAccount, OAuthAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { type Script, startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { mailError } from '../../kit/mail-error.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import { createImapClient } from '../imap/create-imap-client.ts';
import type { ImapClient } from '../imap/imap-client.ts';
import { signInRequired } from './direct-account.ts';
import { withClient, withListClient } from './mail-connection.ts';
import { type MailServiceContext, mailServiceContext } from './mail-service-context.ts';
import type { ImapSettings } from './server-settings.ts';

const identity = { id: 'anna', email: 'anna@yandex.ru', displayName: 'Анна' };
const clientId = '11111111-2222-4333-8444-555555555555';
const yandex = { ...identity, provider: 'yandex', oauth: { clientId, refreshToken: 'r' } } as OAuthAccount;
const outlook = {
  ...identity,
  provider: 'outlook',
  oauth: { clientId, tenant: 'consumers', mailbox: 'personal' },
};
const connection = { id: clientId, ownerId: clientId, status: 'connected', revision: 1 };
const lentOutlook = { ...outlook, cloudConnection: connection } as OAuthAccount;
const withPassword: MailAccount = {
  ...identity,
  provider: 'custom',
  username: 'anna',
  password: 'secret',
  imap: { host: 'imap.velmora.test', port: 993, secure: true },
  smtp: { host: 'smtp.velmora.test', port: 465, secure: true },
};

/** Runs a mail service whose accounts use real provider addresses, while every connection goes to the script. */
async function scripted(
  script: Script,
  dependencies: Partial<MailServiceContext> = {},
  patience: Partial<ImapSettings> = {},
) {
  const server = await startScriptedImap(script);
  const { host, port } = server;
  const context = mailServiceContext({
    getAccessToken: async () => 'token',
    createImap: (settings, provider) => createImapClient({ ...settings, host, port, ...patience }, provider),
    ...dependencies,
  });
  return Object.assign(server, { context });
}

test.each([
  [
    'a token as XOAUTH2, whatever it announces',
    yandex,
    'OAUTHBEARER',
    'XOAUTH2',
    'user=anna@yandex.ru\x01auth=Bearer token\x01\x01',
  ],
  ['a password', withPassword, 'PLAIN SASL-IR', 'PLAIN', '\0anna\0secret'],
])('the server gets %s in one line', async (_, account, announced, method, signIn) => {
  await using server = await scripted({ CAPABILITY: `* CAPABILITY IMAP4rev1 AUTH=${announced}\n$ OK` });
  await withClient(server.context, account, async () => {});
  expect(server.commands).toContain(`AUTHENTICATE ${method} ${Buffer.from(signIn).toString('base64')}`);
});

const refusesTokens = {
  CAPABILITY: '* CAPABILITY IMAP4rev1 AUTH=XOAUTH2 SASL-IR\n$ OK',
  AUTHENTICATE: '$ NO [AUTHENTICATIONFAILED] no',
};

test('a refused token from the sync service is reported to the service', async () => {
  const rejectAccessToken = vi.fn(async () => true);
  await using server = await scripted(refusesTokens, { rejectAccessToken });
  const work = withClient(server.context, lentOutlook, async () => {});
  await expect(work).rejects.toMatchObject({ code: 'MAIL_CLOUD_AUTH_REJECTED' });
  expect(rejectAccessToken).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(identity), 'token');
});

test.each([
  ['access was withdrawn', () => signInRequired(yandex), 'Войдите через браузер в настройках'],
  ['access still lasts', async () => false, 'Проверьте доступ IMAP в настройках почты'],
])('a refused token is explained when the %s', async (_, rejectAccessToken, message) => {
  await using server = await scripted(refusesTokens, { rejectAccessToken });
  const error: unknown = await withClient(server.context, yandex, async () => {}).catch((why) => why);
  expect(mailError(error)).toContain(message);
});

test.each([
  ['[UNAVAILABLE] Temporary authentication failure', 'временно не принимает запросы'],
  ['[ALERT] Account exceeded command or bandwidth limits. (Failure)', 'временно ограничил доступ'],
  ['Too many failed login attempts.', 'временно не принимает запросы'],
  ['[LIMIT] LOGIN Rate limit hit.', 'временно не принимает запросы'],
])('the answer "%s" to a sign-in is not reported as a wrong password', async (answer, message) => {
  await using server = await scripted({ LOGIN: `$ NO ${answer}` });
  const error: unknown = await withClient(server.context, withPassword, async () => {}).catch((why) => why);
  expect(error).toMatchObject({ refusal: 'for now' });
  expect(mailError(error)).toContain(message);
});

test('after a refusal because of too many requests, the next sign-in waits unless the password is new', async () => {
  await using server = await scripted({
    LOGIN: '$ NO [ALERT] Account exceeded command or bandwidth limits.',
  });
  const signIn = (password: string) =>
    withClient(server.context, { ...withPassword, password }, async () => {});
  for (const password of ['secret', 'secret', 'new']) {
    await expect(signIn(password)).rejects.toMatchObject({ code: 'MAIL_SERVER_LIMIT' });
  }
  const logins = server.commands.filter((command) => command.startsWith('LOGIN'));
  expect(logins).toEqual([expect.stringContaining('secret'), expect.stringContaining('new')]);
});

test('if the server ends the session of a kept connection, the password is not taken for wrong', async () => {
  const answers = ['$ OK', '$ NO User is authenticated but not connected.'];
  await using server = await scripted({ SELECT: () => answers.shift() ?? '$ OK' });
  const open = () =>
    withClient(server.context, withPassword, (client) => client.openMailbox('INBOX'), { onlyReads: true });
  await open();
  expect(await open()).toMatchObject({ path: 'INBOX' });
  expect(server.commands.filter((command) => command.startsWith('LOGIN'))).toHaveLength(2);
});

test('if all is refused after an accepted sign-in, only a lasting refusal is about the password', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  let refusals = 1;
  await using server = await scripted({
    SELECT: () => (refusals-- > 0 ? '$ BAD User is authenticated but not connected.' : '$ OK'),
  });
  const open = () =>
    withClient(server.context, withPassword, (client) => client.openMailbox('INBOX')).then(
      () => 'works',
      refusalOf,
    );
  expect([await open(), await open()]).toEqual(['for now', 'works']);

  refusals = Infinity;
  const answers = new Set<unknown>();
  for (let minute = 0; minute < 60; minute += 1) {
    answers.add(await open());
    vi.setSystemTime(Date.now() + 60_000);
  }
  expect([...answers]).toEqual(['for now', 'sign-in']);
  const signIns = server.commands.filter((command) => command.startsWith('LOGIN'));
  expect(signIns.length).toBeLessThan(10);
});

test('if the server accepts no second sign-in, an operation waits for the connection in use', async () => {
  let signIns = 0;
  const signIn = () => (signIns++ === 0 ? '$ OK' : '$ NO [ALERT] Too many login attempts.');
  await using server = await scripted({ LOGIN: signIn });
  const first = Promise.withResolvers<void>();
  const inUse = withClient(server.context, withPassword, () => first.promise);
  await vi.waitUntil(() => signIns === 1);
  const waiting = withClient(server.context, withPassword, async () => 'done');
  await vi.waitUntil(() => signIns === 2);
  first.resolve();
  await inUse;
  expect(await waiting).toBe('done');
});

test('a listing ends at its deadline even if the server never answers', async () => {
  await using server = await scripted({ SELECT: null });
  const listing = withListClient(server.context, withPassword, (client) => client.openMailbox('INBOX'), 200);
  await expect(listing).rejects.toMatchObject({ code: 'MAIL_LIST_TIMEOUT' });
});

test('a cancelled listing sends no further commands, and its connection is reused', async () => {
  await using server = await scripted({});
  const cancelled = new AbortController();
  const open = async (client: ImapClient) => {
    await client.openMailbox('INBOX');
    cancelled.abort(new UserError('Список больше не нужен.'));
    await client.openMailbox('Work');
  };
  const listing = withListClient(server.context, withPassword, open, 5_000, cancelled.signal);
  await expect(listing).rejects.toThrow('Список больше не нужен.');
  await withListClient(server.context, withPassword, (client) => client.openMailbox('Next'), 5_000);
  const signInsAndFolders = server.commands.filter((command) => /^(LOGIN|SELECT)/.test(command));
  expect(signInsAndFolders.map((command) => command.split(' ').slice(0, 2).join(' '))).toEqual([
    expect.stringMatching('LOGIN'),
    'SELECT INBOX',
    'SELECT Next',
  ]);
});

test('a server that ignores LOGOUT delays a finished operation only briefly', async () => {
  await using server = await scripted({ LOGOUT: null });
  const started = performance.now();
  expect(await withClient(server.context, withPassword, async () => 'done')).toBe('done');
  // Without its own time limit, LOGOUT would wait for the general timeout of a minute.
  expect(performance.now() - started).toBeLessThan(30_000);
});

test.each(['LOGIN', 'SELECT', 'UID STORE'])(
  'a server that never finishes %s is abandoned',
  async (command) => {
    await using server = await scripted({ [command]: 'drip' }, {}, { progressTimeout: 300 });
    const work = withClient(server.context, withPassword, async (client) => {
      await client.openMailbox('INBOX');
      await client.addFlags([1], ['\\Seen']);
    });
    await expect(work).rejects.toMatchObject({ code: 'NoConnection', refusal: undefined });
  },
);

test('a lost connection is not a refusal', async () => {
  await using server = await scripted({ 'UID STORE': 'drop' });
  const work = withClient(server.context, withPassword, async (client) => {
    await client.openMailbox('INBOX');
    await client.addFlags([1], ['\\Seen']);
  });
  await expect(work).rejects.toMatchObject({ code: 'NoConnection', refusal: undefined });
});
