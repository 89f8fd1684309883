import { setTimeout } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { UserError } from '../../../shared/user-error.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { listMessages } from '../list/mail-list.ts';
import { withArchiveMailbox } from '../read/mail-archive-window.ts';
import { withClient } from '../service/mail-connection.ts';
import { createMailService } from '../service/mail-service.ts';
import { mailServiceContext } from '../service/mail-service-context.ts';
import { createImapClient } from './create-imap-client.ts';

const user = { email: 'anna@velmora.test', password: 'secret' };
const letters = ['Первое', 'Второе'].map((subject) => ({
  source: `From: <boris@velmora.test>\r\nSubject: ${subject}\r\n\r\nТекст\r\n`,
}));
const page = { folder: 'INBOX' };

let server: Dovecot;
beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  await server.addMessages(user.email, 'INBOX', letters);
});
afterAll(() => server.close());

let before = 0;
const allSignIns = async () => (await server.log()).match(/ (Login|Logged in): /g)?.length ?? 0;
const signIns = async () => (await allSignIns()) - before;
beforeEach(async () => {
  before = await allSignIns();
});

test('one sign-in serves all requests and changes, and never returns an outdated state', async () => {
  const mail = createMailService();
  const account = testAccount(user, server);
  const { messages } = await mail.listMessages(account, page);
  const { uid = 0 } = messages[0] ?? {};
  await mail.readMessage(account, { folder: 'INBOX', uid });
  expect(await mail.getInboxUnreadCount(account)).toBe(1);
  const other = createMailService();
  await other.updateFlags(account, { folder: 'INBOX', uid, read: false });
  expect(await mail.getInboxUnreadCount(account)).toBe(2);
  await mail.listFolders(account);
  await mail.updateFlags(account, { folder: 'INBOX', uid, starred: true });
  expect(await signIns()).toBe(2);
});

test.each([
  { first: 'takes long', canConnect: () => setTimeout(1_500) },
  { first: 'never ends', canConnect: () => new Promise<void>(() => {}) },
])('if the first sign-in $first, the waiting requests share one', async ({ canConnect }) => {
  let isFirst = true;
  const createImap: typeof createImapClient = (settings, provider) => {
    const client = createImapClient(settings, provider);
    const connect = isFirst ? () => canConnect().then(client.connect) : client.connect;
    isFirst = false;
    return Object.create(client, { connect: { value: connect } });
  };
  const mail = createMailService({ createImap });
  const account = testAccount(user, server);
  const first = mail.listMessages(account, page);
  first.catch(() => {});
  await Promise.all([
    mail.listFolders(account),
    mail.getInboxUnreadCount(account),
    mail.listMessages(account, page),
  ]);
  expect(await signIns()).toBe(1);
});

test('a request that is cancelled during the first sign-in leaves the connection to the next', async () => {
  const context = mailServiceContext();
  const account = testAccount(user, server);
  const cancelled = new AbortController();
  const first = listMessages(context, account, page, cancelled.signal);
  cancelled.abort(new UserError('Список больше не нужен.'));
  await expect(first).rejects.toThrow('Список больше не нужен.');
  await listMessages(context, account, page);
  expect(await signIns()).toBe(1);
});

test("a connection with the old password isn't used for a new one", async () => {
  const mail = createMailService();
  const account = testAccount(user, server);
  await mail.listMessages(account, page);
  const mistaken = { ...account, password: 'wrong' };
  await expect(mail.testConnection(mistaken)).rejects.toMatchObject({ authenticationFailed: true });
  await expect(mail.listMessages(mistaken, page)).rejects.toMatchObject({ refusal: 'sign-in' });
});

test('if the server allows only one connection, operations wait for it and the archive is informed', async () => {
  await using strict = await startDovecot({ users: [user], connections: 1 });
  const context = mailServiceContext();
  const account = testAccount(user, strict);
  const { promise: isAsked, resolve: ask } = Promise.withResolvers<Promise<unknown>>();
  await withArchiveMailbox(context, account, 'INBOX', async ({ isAwaited }) => {
    expect(isAwaited?.()).toBe(false);
    ask(listMessages(context, account, page));
    await expect.poll(() => isAwaited?.()).toBe(true);
  });
  await expect(isAsked).resolves.toMatchObject({ messages: [] });
});

test('an idle connection is kept alive', async () => {
  const context = mailServiceContext({
    createImap: (settings, provider) => createImapClient({ ...settings, socketTimeout: 2000 }, provider),
  });
  const account = testAccount(user, server);
  await listMessages(context, account, page);
  await setTimeout(2500);
  await listMessages(context, account, page);
  expect(await signIns()).toBe(1);
});

test.each([
  { onlyReads: true, repeats: 'begins again', times: 2 },
  { onlyReads: false, repeats: 'is not repeated, as it may be done', times: 1 },
])('work with onlyReads $onlyReads that loses a kept connection $repeats', async ({ onlyReads, times }) => {
  let losses = 0;
  const script = { 'UID STORE': () => (losses++ === 0 ? 'drop' : '$ OK') };
  await using scripted = await startScriptedImap(script);
  const context = mailServiceContext();
  const account = testAccount(user, scripted);
  await withClient(context, account, async () => {});
  const work = withClient(
    context,
    account,
    async (client) => {
      await client.openMailbox('INBOX');
      await client.addFlags([1], ['\\Seen']);
    },
    { onlyReads },
  );
  const [outcome] = await Promise.allSettled([work]);
  expect(outcome.status).toBe(onlyReads ? 'fulfilled' : 'rejected');
  expect(scripted.commands.filter((command) => command.startsWith('UID STORE'))).toHaveLength(times);
});
