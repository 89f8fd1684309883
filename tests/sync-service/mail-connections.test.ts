/*
 * Runs the service's mailbox connections against real IMAP and SMTP test servers. The servers are
 * started once and shared by all tests, while the service and its user are new for each test, so
 * letters may outlast a test but connections do not. The tests connect by password or through the
 * sign-in page, then use the connection: operations, repeatable mutations, lent tokens, rules and
 * scheduled letters. Most end by checking that the service recorded no malformed request.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Dovecot, startDovecot } from '../mail-servers/dovecot.ts';
import { startSmtp } from '../mail-servers/smtp.ts';
import { testAccount } from '../test-account.ts';
import { askSignedIn, type SignedIn } from './ask.ts';
import { changeStatus, mailConnections } from './connections.ts';

const anna = { email: 'anna@example.test', password: 'anna-vhod-7' };
const PATH = '/v1/mail-connections';
const servers = { imapHost: 'imap.example.com', smtpHost: 'smtp.example.com', smtpPort: 465 };

let imap: Dovecot;
let smtp: Awaited<ReturnType<typeof startSmtp>>;
// SMTP starts second because it delivers into the IMAP server, which must exist by then; closing
// goes the other way round.
beforeAll(async () => {
  imap = await startDovecot({ users: [anna] });
  smtp = await startSmtp({ users: [anna], deliverTo: imap });
});
afterAll(async () => {
  await smtp.close();
  await imap.close();
});

let { service, user, ask } = {} as SignedIn;
beforeEach(() => {
  ({ service, user, ask } = askSignedIn(anna.email));
  // Tells the service which account stands behind the address. The host names in `servers` are
  // only what the client claims and the connection shows; the letters travel through the local
  // test servers.
  service.mail.mailboxes.set(anna.email, testAccount(anna, imap, smtp));
});

const EVERY_MESSAGE = {
  ...{ folder: 'INBOX', query: '', limit: 60, stable: true, cacheOnly: false, preferLive: true },
  ...{ exactFolder: false, groupByFolder: false, starredOnly: false, unreadOnly: false },
  ...{ inboxStatus: false, headersOnly: false },
};

test('a mailbox is taken over with its password, and its mail is read, changed and sent from there', async () => {
  const wrong = await ask(`POST ${PATH}/imap`, { ...anna, password: 'wrong', servers });
  expect(wrong).toMatchObject({ error: 'mail_imap_credentials_invalid' });
  const { connection } = await ask(`POST ${PATH}/imap`, { ...anna, servers });
  expect(connection).toMatchObject({
    provider: 'custom',
    status: 'connected',
    revision: 1,
    imapServers: servers,
  });
  expect(await ask(`GET ${PATH}`)).toMatchObject({ ownerId: user.id, connections: [connection] });

  // Gives either the error code or the result, so one expectation can check both outcomes. The
  // `accountId` sent here is the client's own name for the mailbox and comes back in the listed
  // messages.
  const operate = async (operation: string, ...args: unknown[]) => {
    const reply = await ask(`POST ${PATH}/${connection.id}/operation`, {
      operation,
      args,
      accountId: 'local',
    });
    return reply.error ?? reply.result;
  };
  const letter = { to: anna.email, subject: 'Себе', text: 'Не забыть', displayName: 'Анна' };
  const file = { filename: 'план.txt', contentBase64: Buffer.from('план').toString('base64') };
  expect(await operate('sendMessage', { ...letter, attachments: [file] })).toMatchObject({
    accepted: [anna.email],
    sentCopySaved: true,
  });
  const { messages } = await operate('listMessages', EVERY_MESSAGE);
  expect(messages).toMatchObject([{ accountId: 'local', subject: 'Себе', hasAttachments: true }]);
  const [{ uid, uidValidity }] = messages;
  const { size, base64 } = await operate('archiveDownload', 'INBOX', uidValidity, uid);
  // `size` counts the bytes of the letter itself, not the longer base64 text.
  expect(Buffer.from(base64, 'base64')).toHaveLength(size);
  // Any value other than the folder's present UIDVALIDITY is refused, even though the uid exists.
  // The test relies on the server not using 1.
  expect(await operate('archiveDownload', 'INBOX', '1', uid)).toBe('ARCHIVE_UIDVALIDITY');

  const args = [{ folder: 'INBOX', uids: [uid], uidValidity, action: 'archive', destination: 'Trash' }];
  const job = { id: randomUUID(), operation: 'batchMessages', args, accountId: 'local' };
  const receipt = await ask(`POST ${PATH}/${connection.id}/mutations`, job);
  expect(receipt).toMatchObject({ id: job.id, status: 'applied', result: { applied: [uid] } });
  // The job id makes the mutation repeatable: sending it again, or asking for it by id, gives an
  // equal receipt instead of a second move.
  expect(await ask(`POST ${PATH}/${connection.id}/mutations`, job)).toEqual(receipt);
  expect(await ask(`GET ${PATH}/${connection.id}/mutations/${job.id}`)).toEqual(receipt);
  // An id belongs to one exact request. With another `accountId` under the same id, the service
  // must refuse and not hand out the old receipt.
  const other = { ...job, accountId: 'other' };
  expect(await ask(`POST ${PATH}/${connection.id}/mutations`, other)).toMatchObject({
    error: 'mail_mutation_conflict',
  });

  const gone = await ask(`DELETE ${PATH}/${connection.id}`);
  expect(gone.connection).toMatchObject({ status: 'disconnected', revision: 2 });
  // The disconnected connection is still known by its id, so the answer asks to reconnect; it does
  // not say that the mailbox is unknown.
  expect(await operate('listFolders')).toBe('mail_reconnect_required');
  expect(service.malformed).toEqual([]);
});

test('a mailbox is connected after the person agrees in the browser, and clients get its tokens', async () => {
  const begin = () => ask(`POST ${PATH}/gmail/start`, { email: 'anna@gmail.com' });
  const refused = await begin();
  // `false` stands for a person who declines. The attempt then ends as failed, and the next
  // `begin` starts an independent one.
  service.answerSignInPage(refused.authorizeUrl, false);
  expect(await ask(`GET ${PATH}/attempts/${refused.attemptId}`)).toEqual({
    status: 'failed',
    error: 'mail_authorization_cancelled',
  });

  const { attemptId, authorizeUrl } = await begin();
  const redirect = new URL(authorizeUrl).searchParams.get('redirect_uri');
  expect(redirect).toBe(`${service.origin}${PATH}/gmail/callback`);
  const attempt = `${PATH}/attempts/${attemptId}`;
  expect(await ask(`GET ${attempt}`)).toEqual({ status: 'pending' });
  service.answerSignInPage(authorizeUrl);
  expect(await ask(`GET ${attempt}`)).toEqual({ status: 'ready', email: 'anna@gmail.com' });
  // Agreement only makes the attempt ready. The connection itself comes into being with this
  // request.
  const { connection } = await ask(`POST ${attempt}/complete`, {});

  const lend = (form = {}) => ask(`POST ${PATH}/${connection.id}/access-token`, form);
  const { accessToken } = await lend();
  // A token that has not expired is lent again, so two requests in a row get the same one.
  expect(await lend()).toMatchObject({ accessToken });
  // The client names a token that the mail provider refused by its SHA-256 hash, which makes the
  // service lend a different one.
  const rejectedAccessTokenHash = createHash('sha256').update(accessToken).digest('hex');
  expect((await lend({ rejectedAccessTokenHash })).accessToken).not.toBe(accessToken);
  expect(await lend({ methodEpoch: 1 })).toMatchObject({ error: 'mail_method_epoch_changed' });
  // Changes the status directly in the service's memory, as no request in this test leads to it.
  // The `if` only satisfies the type of `get`, and the expectation below would fail if nothing was
  // found.
  const stored = mailConnections(user).get(connection.id);
  if (stored) changeStatus(stored, 'reconnect_required');
  expect(await lend()).toMatchObject({ error: 'mail_reconnect_required' });
  expect(service.malformed).toEqual([]);
});

test('another way to sign in keeps the connection and begins a new epoch', async () => {
  const { connection } = await ask(`POST ${PATH}/imap`, { ...anna, servers });
  const connect = async () => {
    const { attemptId, authorizeUrl } = await ask(`POST ${PATH}/yandex/start`, { email: anna.email });
    service.answerSignInPage(authorizeUrl);
    expect(await ask(`POST ${PATH}/attempts/${attemptId}/verify`, {})).toMatchObject({ verified: true });
    return ask(`POST ${PATH}/attempts/${attemptId}/complete`, {});
  };
  // Signing in and verifying both succeed, but completing is refused: the address already has a
  // connection by password, and nothing has announced a switch.
  expect(await connect()).toMatchObject({ error: 'mail_address_already_connected' });
  const stored = mailConnections(user).get(connection.id);
  // With the switch noted on the stored connection, the same steps are accepted. The id stays, the
  // revision goes from 1 to 2, and epoch 1 marks the new way to sign in.
  if (stored) stored.methodSwitch = { provider: 'yandex', target: 'oauth' };
  expect((await connect()).connection).toMatchObject({ id: connection.id, revision: 2, methodEpoch: 1 });
});

test('the service files new letters by the rules, and sends a scheduled letter from the mailbox itself', async () => {
  const { connection } = await ask(`POST ${PATH}/imap`, { ...anna, servers });
  const rule = { id: 'one', accountId: connection.id, from: 'shop', subject: '', enabled: true };
  const change = (operation: string, input: object) => {
    const job = { id: randomUUID(), operation, args: [input], accountId: 'anna' };
    return ask(`POST ${PATH}/${connection.id}/mutations`, job);
  };
  await change('createMailFolder', { name: 'Покупки' });
  const rules = [{ ...rule, action: 'move', destination: 'Покупки' }];
  await ask('PUT /v1/mail-rules', { baseRevision: 0, rules });
  // The rules run once before the letter arrives and once after it, so the outcome of one success
  // belongs to the letter added in between.
  await service.applyRules(user);
  const source = 'From: shop@example.org\r\nSubject: Sale\r\n\r\nNow';
  await imap.addMessages(anna.email, 'INBOX', [{ source }]);
  await service.applyRules(user);
  expect(await ask('GET /v1/mail-rules')).toMatchObject({
    rules: [{ outcome: { succeeded: 1, failed: 0 } }],
  });
  // Renaming a folder must carry over to rules that move letters there; otherwise they would still
  // point to the old path.
  await change('renameMailFolder', { path: 'Покупки', name: 'Заказы' });
  expect(await ask('GET /v1/mail-rules')).toMatchObject({ rules: [{ destination: 'Заказы' }] });

  const draft = `/v1/shared-drafts/${randomUUID()}`;
  const ciphertext = Buffer.alloc(40).toString('base64');
  const content = { connectionId: connection.id, baseRevision: 0, ciphertext, attachmentIds: [] };
  await ask(`PUT ${draft}`, content, { 'X-Velmora-Draft-Write': 'ordinary' });
  const message = { to: anna.email, cc: '', bcc: '', subject: 'В срок', text: 'Вот', attachments: [] };
  const sendAt = new Date(Date.now() + 60_000).toISOString();
  // Saving the draft with base revision 0 made revision 1, which scheduling has to name. The
  // readable letter travels in `message`, beside the draft's `ciphertext`.
  await ask(`POST ${draft}/schedule`, { baseRevision: 1, operationId: randomUUID(), sendAt, message });
  // The letter is due after 60 seconds, and 61 take the clock just past that, with a second to
  // spare for the time the requests took.
  service.advance(61_000);
  await service.sendDueDrafts(user);
  // Looks at the last letter because the SMTP server is shared and may hold letters from earlier
  // tests.
  expect(smtp.received.at(-1)?.to).toEqual([anna.email]);
  const { draft: sent } = await ask(`GET ${draft}`);
  expect(sent).toMatchObject({ state: 'sent', receipt: { rejectedCount: 0, sentCopySaved: true } });
  expect(service.malformed).toEqual([]);
});
