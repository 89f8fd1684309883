import { randomUUID } from 'node:crypto';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { startSmtp } from '../../tests/mail-servers/smtp.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { altered, inPieces, lost, refused } from '../../tests/stand-ins/plays.ts';
import { mailConnections } from '../../tests/sync-service/connections.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import { testAccount } from '../../tests/test-account.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { UnconfirmedDelivery } from '../mail/smtp/smtp-send-error.ts';
import { createCloudMail } from './cloud-mail.ts';
import { createGatewayMail } from './gateway-mail.ts';

const anna = { email: 'anna@example.test', password: 'anna-vhod-7' };
const servers = { imapHost: 'imap.example.com', smtpHost: 'smtp.example.com', smtpPort: 465 } as const;
let imap: Dovecot;
let smtp: Awaited<ReturnType<typeof startSmtp>>;
beforeAll(async () => {
  imap = await startDovecot({ users: [anna] });
  smtp = await startSmtp({ users: [anna], deliverTo: imap });
});
afterAll(async () => {
  await smtp.close();
  await imap.close();
});

let service: SyncService;
beforeEach(() => {
  service = createSyncService();
  service.mail.mailboxes.set(anna.email, testAccount(anna, imap, smtp));
  service.addUser({ email: anna.email, credential: 'x'.repeat(43) });
});
afterEach(() => expect(service.malformed).toEqual([]));

/** A computer signed in to the sync service. `agrees` is the user's answer in the browser. */
function computer({ agrees = true, accounts = [] as MailAccount[] } = {}) {
  const user = service.user(anna.email);
  const { token } = service.openSession(user);
  const sync = { serverUrl: service.origin, token, userId: user.id, credentialVersion: 2 as const };
  const store = createProfileInMemory({ sync, accounts });
  const opened: string[] = [];
  const cloudMail = createCloudMail({
    keepLetters: (_, end) => end(),
    load: store.load,
    mutate: store.mutate,
    fetchImpl: service.fetch,
    syncOrigin: service.origin,
    accountsChanged: () => {},
    invalidateSession: async () => {},
    testConnection: async () => {},
    async openExternal(address) {
      opened.push(address);
      service.answerSignInPage(address, agrees);
    },
  });
  const first = async () => (await store.load()).accounts[0] as MailAccount;
  return { ...cloudMail, mail: createGatewayMail(cloudMail.operation), store, first, opened };
}

test('a mailbox handed over by one computer works on the other, and a change is applied once', async () => {
  await imap.addMessages(anna.email, 'INBOX', [{ source: 'Subject: hello\r\n\r\ntext' }]);
  const first = computer();
  await first.connectManagedImap({ ...anna, servers });
  const second = computer();
  await second.refresh();
  const account = await second.first();
  expect(account).toMatchObject({ email: anna.email, cloudConnection: { status: 'connected' } });
  expect(JSON.stringify((await first.store.load()).accounts)).not.toContain(anna.password);

  const page = await second.mail.listMessages?.(account, { folder: 'INBOX', limit: 10 });
  const [message] = page?.messages ?? [];
  expect(message).toMatchObject({ subject: 'hello', read: false });
  expect(await second.mail.getInboxUnreadCount?.(account)).toBe(1);
  const { signal } = new AbortController();
  const start = await second.mail.inboxNotificationPage?.(account, undefined, { signal });
  await imap.addMessages(anna.email, 'INBOX', [{ source: 'Subject: new\r\n\r\ntext' }]);
  expect(await second.mail.inboxNotificationPage?.(account, start?.position, { signal })).toMatchObject({
    messages: [{ subject: 'new' }],
  });
  const flags = { folder: 'INBOX', uid: message?.uid ?? 0, starred: true };
  expect(await second.mail.updateFlags?.(account, flags, signal)).toEqual({ ok: true });
  const job = {
    folder: 'INBOX',
    uids: [message?.uid ?? 0],
    uidValidity: message?.uidValidity,
    action: 'read',
  };
  const id = randomUUID();
  service.next('POST /v1/mail-connections/{id}/mutations', lost);
  const submit = () => second.enqueueMutation(account, id, 'batchMessages', [job], {});
  await expect(submit()).rejects.toMatchObject({ code: 'MAIL_CLOUD_UNAVAILABLE' });
  expect(await submit()).toMatchObject({ applied: job.uids });
  // The change has been made, so the invalid members of the answer are ignored.
  const odd = { applied: job.uids, undo: {}, destination: 5 };
  service.next('POST /v1/mail-connections/{id}/mutations', altered({ result: odd }));
  expect(await submit()).toEqual({ applied: job.uids });
});

test('after a start without the service, mailboxes can be connected soon after it is back', async () => {
  const { start, capabilities, store } = computer();
  const { sync } = await store.load();
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const restore = service.always('GET /v1/mail-connections', refused(502));
  start();
  await vi.waitUntil(() => capabilities(sync).discovery === 'unavailable');
  restore();
  vi.advanceTimersByTime(5_000);
  await vi.waitUntil(() => capabilities(sync).providers.length > 0);
});

test('after a lost answer, a letter is reported as possibly sent', async () => {
  const { connectManagedImap, mail, first } = computer();
  await connectManagedImap({ ...anna, servers });
  const account = await first();
  const letter = { to: anna.email, subject: 'Себе', text: 'Не забыть' };
  service.next('POST /v1/mail-connections/{id}/operation', lost);
  const lostAnswer = await mail.sendMessage?.(account, letter).catch((error: unknown) => error);
  expect(lostAnswer).toMatchObject({ code: 'MAIL_CLOUD_DELIVERY_UNKNOWN' });
  // This error type makes the composer ask before it sends the letter again.
  expect(lostAnswer).toBeInstanceOf(UnconfirmedDelivery);
  service.next('POST /v1/mail-connections/{id}/operation', refused(502, { error: 'MAIL_SMTP_SEND' }));
  await expect(mail.sendMessage?.(account, letter)).rejects.toBeInstanceOf(UnconfirmedDelivery);
  service.next('POST /v1/mail-connections/{id}/operation', refused(400, { error: 'TOO_LARGE' }));
  await expect(mail.sendMessage?.(account, letter)).rejects.toMatchObject({ code: 'TOO_LARGE' });
});

test('a busy gateway is asked again for a list at its own time, but a letter is never sent again', async () => {
  const { connectManagedImap, mail, first } = computer();
  await connectManagedImap({ ...anna, servers });
  const account = await first();
  const operation = 'POST /v1/mail-connections/{id}/operation';
  const busy = refused(503, { error: 'mail_gateway_busy' });
  service.next(operation, busy);
  service.next(operation, refused(429, {}, { 'Retry-After': '1' }));
  expect(await mail.listMessages?.(account, { folder: 'INBOX' })).toHaveProperty('messages');
  service.next(operation, refused(429, {}, { 'Retry-After': '60' }));
  await expect(mail.listMessages?.(account, { folder: 'INBOX' })).rejects.toThrow('Слишком много запросов.');
  service.next(operation, busy);
  const letter = { to: anna.email, subject: 'Себе', text: 'Не забыть' };
  await expect(mail.sendMessage?.(account, letter)).rejects.toMatchObject({ code: 'mail_gateway_busy' });
});

test('a reply of the gateway over a slow line gets enough time', async () => {
  const { connectManagedImap, mail, first } = computer();
  await connectManagedImap({ ...anna, servers });
  const account = await first();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  service.next(
    'POST /v1/mail-connections/{id}/operation',
    inPieces(() => vi.advanceTimersByTime(20_000)),
  );
  expect(await mail.listFolders?.(account)).toContainEqual(expect.objectContaining({ path: 'INBOX' }));
});

test('an incomplete answer is reported as a lost connection', async () => {
  const { connectManagedImap, mail, first } = computer();
  await connectManagedImap({ ...anna, servers });
  const account = await first();
  const body = new ReadableStream({ pull: (answer) => answer.error(new TypeError('terminated')) });
  service.next('POST /v1/mail-connections/{id}/operation', () => new Response(body));
  await expect(mail.listFolders?.(account)).rejects.toMatchObject({
    code: 'MAIL_CLOUD_UNAVAILABLE',
    message: 'Не удалось связаться с Velmora Sync. Проверьте подключение к интернету.',
  });
});

test('saved mailboxes are handed over together, and a refused one keeps its password', async () => {
  const saved = (id: string, host = 'example.com', password = anna.password) =>
    validateAccount({
      id,
      provider: 'custom',
      email: `${id}@example.test`,
      password,
      imap: { host: `imap.${host}`, port: 993, secure: true },
      smtp: { host: `smtp.${host}`, port: 465, secure: true },
    });
  const login = testAccount(anna, imap, smtp);
  for (const id of ['refused', 'home']) service.mail.mailboxes.set(`${id}@example.test`, login);
  const accounts = [saved('anna'), saved('refused', 'example.com', 'x'), saved('home', 'nas.local')];
  const { listShareableMailboxes, shareMailboxes, store } = computer({ accounts });
  expect((await listShareableMailboxes()).map(({ id }) => id)).toEqual(['anna', 'refused']);

  const syncOwner = service.user(anna.email).id;
  const share = (...accountIds: string[]) => shareMailboxes({ accountIds, syncOwner });
  const both = share('refused', 'anna', 'home');
  await expect(share('anna')).rejects.toMatchObject({ code: 'MAIL_CLOUD_PENDING' });
  expect(await both).toEqual([
    {
      accountId: 'refused',
      status: 'failed',
      error: 'Почтовый сервер отклонил сохранённый пароль. Проверьте настройки ящика.',
    },
    { accountId: 'anna', status: 'connected' },
    { accountId: 'home', status: 'failed', error: 'Ящик нельзя подключить с сохранёнными настройками.' },
  ]);
  expect(await share('anna')).toEqual([{ accountId: 'anna', status: 'already-connected' }]);
  expect((await store.load()).accounts.map(({ password }) => password)).toEqual([
    undefined,
    'x',
    anna.password,
  ]);
  expect(await shareMailboxes({ accountIds: ['refused'], syncOwner: 'somebody' })).toMatchObject([
    { error: 'Аккаунт Velmora Sync изменился. Откройте список ящиков заново.' },
  ]);
});

test('a saved mailbox is found connected after the answer to its handover was lost', async () => {
  const saved = validateAccount({
    id: 'anna',
    provider: 'custom',
    ...anna,
    imap: { host: servers.imapHost, port: 993, secure: true },
    smtp: { host: servers.smtpHost, port: 465, secure: true },
  });
  const { listShareableMailboxes, shareMailboxes, first } = computer({ accounts: [saved] });
  const share = () => shareMailboxes({ accountIds: ['anna'], syncOwner: service.user(anna.email).id });
  service.next('POST /v1/mail-connections/imap', lost);
  expect(await share()).toMatchObject([{ status: 'failed' }]);
  expect(await listShareableMailboxes()).toEqual([]);
  expect(await first()).toMatchObject({ id: 'anna', cloudConnection: { status: 'connected' } });
  expect(await share()).toEqual([{ accountId: 'anna', status: 'already-connected' }]);
});

test('a browser sign-in connects a mailbox or changes nothing', async () => {
  const input = { provider: 'gmail', email: 'anna@gmail.com' } as const;
  const declined = computer({ agrees: false });
  await expect(declined.connect(input)).rejects.toThrow('Подключение почты отменено в браузере.');
  expect((await declined.store.load()).accounts).toEqual([]);

  const accepted = computer();
  await accepted.connect(input);
  const account = await accepted.first();
  expect(account).toMatchObject({ provider: 'gmail', email: 'anna@gmail.com' });
  // A single "too many requests" doesn't close the mailbox.
  service.next('POST /v1/mail-connections/{id}/access-token', refused(429));
  const token = await accepted.getAccessToken(account);
  expect(await accepted.getAccessToken(account, token)).not.toBe(token);
  await accepted.disconnect(account);
  expect((await accepted.first()).cloudConnection?.status).toBe('disconnected');
});

test('a mailbox that a restored service no longer knows uses its own sign-in, or is connected anew', async () => {
  const saved = validateAccount({
    ...{ id: 'anna', provider: 'custom', ...anna },
    imap: { host: servers.imapHost, port: 993, secure: true },
    smtp: { host: servers.smtpHost, port: 465, secure: true },
  });
  const [withPassword, without] = [computer({ accounts: [saved] }), computer()];
  const statuses = () =>
    Promise.all([withPassword, without].map(async ({ first }) => (await first()).cloudConnection?.status));
  await without.connectManagedImap({ ...anna, servers });
  await without.connect({ provider: 'gmail', email: 'anna@gmail.com' });
  await withPassword.refresh();
  expect(await statuses()).toEqual(['connected', 'connected']);

  const connections = mailConnections(service.user(anna.email));
  for (const connection of connections.values()) connection.methodEpoch = 1;
  await without.refresh();
  // A short list alone proves nothing.
  const before = await Promise.all([withPassword, without].map(({ store }) => store.load()));
  for (const { refresh } of [withPassword, without]) {
    service.next('GET /v1/mail-connections', altered({ connections: [] }));
    await refresh();
    await refresh();
  }
  expect(await Promise.all([withPassword, without].map(({ store }) => store.load()))).toEqual(before);

  connections.clear();
  const gone = withPassword.mail.getInboxUnreadCount?.(await withPassword.first());
  await expect(gone).rejects.toMatchObject({ code: 'MAIL_CLOUD_NOT_FOUND' });
  await withPassword.refresh();
  expect(await withPassword.first()).toEqual(saved);
  // One is disconnected by the user, the other by the next attempt to read it.
  await without.disconnect(await without.first());
  const [, unread] = (await without.store.load()).accounts;
  if (unread) await expect(without.getAccessToken(unread)).rejects.toThrow('недоступно в этом профиле');
  await without.refresh();
  const [own, gmail] = (await without.store.load()).accounts;
  expect([own, gmail].map((account) => account?.cloudConnection?.status)).toEqual(
    Array(2).fill('disconnected'),
  );

  await without.connectManagedImap({ previous: own, password: anna.password });
  await without.connect({ provider: 'gmail', previous: gmail });
  await withPassword.refresh();
  expect(await statuses()).toEqual(['connected', 'connected']);
  expect((await without.store.load()).accounts).toMatchObject([{ id: own?.id }, { id: gmail?.id }]);
});

test("a mailbox opens even if this computer's clock is hours ahead", async () => {
  service.advance(-5 * 60 * 60_000);
  const { connect, first, getAccessToken } = computer();
  await connect({ provider: 'gmail', email: 'anna@gmail.com' });
  expect(await getAccessToken(await first())).toMatch(/./);
});

test('a sign-in is cancelled at once even if the service is slow, and another one can start', async () => {
  const { connect, cancel, first } = computer();
  const input = { provider: 'gmail', email: 'anna@gmail.com' } as const;
  const late = service.hold('GET /v1/mail-connections');
  const waiting = expect(connect(input)).rejects.toThrow('Подключение почты отменено.');
  await late.done;
  cancel();
  await waiting;
  late.release();
  await connect(input);
  expect(await first()).toMatchObject({ email: input.email });
});

test('a completed sign-in adds the mailbox even if its answer was lost', async () => {
  const { connect, store } = computer();
  service.next('POST /v1/mail-connections/attempts/{attemptId}/complete', lost);
  await expect(connect({ provider: 'gmail', email: 'anna@gmail.com' })).rejects.toThrow(
    'Не удалось связаться',
  );
  await expect.poll(async () => (await store.load()).accounts.length).toBe(1);
});

test('a sign-in page on a foreign address is never opened', async () => {
  const { connect, opened } = computer();
  const reply = {
    attemptId: 'a',
    expiresAt: Date.now() + 60_000,
    authorizeUrl: 'https://accounts.google.example/',
  };
  service.next('POST /v1/mail-connections/gmail/start', async () => Response.json(reply));
  await expect(connect({ provider: 'gmail' })).rejects.toMatchObject({ code: 'MAIL_CLOUD_RESPONSE' });
  expect(opened).toEqual([]);
});

test('an answer about a different mailbox changes neither that mailbox nor its password', async () => {
  const saved = validateAccount({ id: 'anna', provider: 'gmail', email: 'anna@gmail.com', password: 'own' });
  const { connect, disconnect, store } = computer({ accounts: [saved] });
  const accounts = async () => (await store.load()).accounts;
  const other = {
    id: 'c',
    provider: 'gmail',
    email: saved.email,
    status: 'connected',
    revision: 1,
    clientId: 'k',
  };
  const answerOther = async () => Response.json({ connection: other });

  service.next('POST /v1/mail-connections/attempts/{attemptId}/complete', answerOther);
  const input = { provider: 'gmail', email: 'home@gmail.com' } as const;
  await expect(connect(input)).rejects.toMatchObject({ code: 'MAIL_CLOUD_RESPONSE' });
  expect(await accounts()).toEqual([saved]);

  await connect(input);
  const [, home] = await accounts();
  service.next('DELETE /v1/mail-connections/{id}', answerOther);
  await expect(disconnect(home as MailAccount)).rejects.toMatchObject({ code: 'MAIL_CLOUD_RESPONSE' });
  expect(await accounts()).toEqual([saved, home]);
});

test('mailboxes of another user are never shown, whatever the service answers', async () => {
  const { refresh, store } = computer();
  const foreign = {
    id: 'c',
    provider: 'gmail',
    email: 'x@gmail.com',
    status: 'connected',
    revision: 1,
    clientId: 'k',
  };
  const reply = { providers: ['gmail'], ownerId: 'somebody', connections: [foreign], gmailClientId: 'k' };
  service.next('GET /v1/mail-connections', async () => Response.json(reply));
  await expect(refresh()).rejects.toMatchObject({ code: 'MAIL_CLOUD_SESSION' });
  expect((await store.load()).accounts).toEqual([]);
});
