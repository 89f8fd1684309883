import { expect, test } from 'vitest';
import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import type { MailProviderKey } from '../../shared/accounts/presets.ts';
import { UserError } from '../../shared/user-error.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testMessage } from '../../tests/test-message.ts';
import type { MailMutationJob } from '../changes/mail-mutation.ts';
import type { MailAccess } from '../mail/access/mail-access.ts';
import { mailAccessThrough } from '../mail/access/mail-access-through.ts';
import { attachmentSender } from './attachment-sender.ts';
import { createChangeExecution } from './change-execution.ts';
import { createMailboxRoutes } from './mailbox-route.ts';

const connection: CloudConnection = {
  id: 'c',
  ownerId: 'o',
  status: 'connected',
  revision: 1,
  methodEpoch: 3,
};
function account(provider: MailProviderKey, cloudConnection?: CloudConnection) {
  const stored = { id: 'a', provider, email: 'anna@mail.example', displayName: 'Anna' };
  return (cloudConnection ? { ...stored, cloudConnection } : stored) as MailAccount;
}
const input = { folder: 'INBOX', uid: 1, read: true };
const job = { id: 'job', operation: 'updateFlags', input } as MailMutationJob;
const ref = { folder: 'INBOX', uid: 1, index: 0, methodEpoch: 3 };
const letter = { to: 'boris@mail.example', subject: 'Смета' };
const { signal } = new AbortController();

/** Returns a provider whose answers contain its name. */
const named = (name: string): MailAccess =>
  mailAccessThrough(async () => ({ messages: [{ accountId: 'a', folder: name, uid: 1 }] }));

/** All providers that can serve a mailbox. `calls` records the calls to the sync service, the sign-ins and Gmail. */
function openRoutes(profile = createProfileInMemory()) {
  const calls: unknown[][] = [];
  const noted =
    (name: string) =>
    async (_account: MailAccount, ...args: unknown[]) => {
      calls.push([name, ...args]);
      return name as never;
    };
  const newest = { uid: 1, uidValidity: '1' };
  const routes = createMailboxRoutes({
    load: profile.load,
    directMail:
      ({ sendGmail }) =>
      async () => ({
        ...named('direct'),
        updateFlags: async () => ({ ok: true }),
        async sendMessage(account, { subject }) {
          const composed = { raw: Buffer.from(subject), messageId: '<1@x>', recipients: [], inReplyTo: '' };
          if (!sendGmail) throw new Error('Nobody sends over the Gmail interface.');
          return sendGmail(account, composed);
        },
      }),
    mailOAuth: { accessToken: noted('sign-in'), refuseToken: async () => {} },
    microsoftOAuth: { accessToken: noted('Microsoft sign-in'), refuseToken: async () => {} },
    cloudMail: { getAccessToken: noted('lent'), enqueueMutation: noted('enqueued') },
    gatewayMail: {
      listMessages: named('gateway').listMessages,
      inboxNotificationPage: async () => ({ messages: [testMessage(1)], head: newest, position: newest }),
    },
    gmailMail: async () => ({
      listMessages: named('gmail').listMessages,
      async listFolders() {
        throw new UserError('Gmail не подтвердил доступ.', { code: 'GMAIL_API_AUTH' });
      },
      noteAccessFailure: noted('refused'),
      sendRawMessage: noted('sent'),
      executeQueuedMutation: (_account, { operation, input }, enqueue) =>
        enqueue('modify', [operation, input], 0),
    }),
    onArrival() {},
  });
  return { ...routes, calls };
}

const enqueued = ['enqueued', 'job', 'updateFlags', [input], { signal }];
const enqueuedLabels = ['enqueued', 'job', 'modify', ['updateFlags', input], { signal }];
test.each([
  { provider: 'mailru', served: 'direct', token: 'sign-in' },
  { provider: 'gmail', served: 'direct', token: 'sign-in' },
  { provider: 'outlook', served: 'direct', token: 'Microsoft sign-in' },
  { provider: 'outlook', link: connection, served: 'direct', token: 'lent', change: enqueued },
  { provider: 'yandex', link: connection, served: 'gateway', token: 'lent', change: enqueued },
  { provider: 'custom', link: connection, served: 'gateway', token: 'lent', change: enqueued },
  { provider: 'gmail', link: connection, served: 'gmail', token: 'lent', change: enqueuedLabels },
] as const)('a $provider mailbox (connected: $link.id) is served by $served', async (row) => {
  const { mailboxRoute, remoteMail, calls } = openRoutes();
  const mailbox = account(row.provider, 'link' in row ? row.link : undefined);
  const epoch = 'link' in row ? { methodEpoch: 3 } : {};
  const message = { accountId: 'a', folder: row.served, uid: 1, ...epoch };
  expect(await remoteMail.listMessages(mailbox, { folder: 'INBOX' })).toEqual({ messages: [message] });

  const route = mailboxRoute(mailbox);
  expect(await route.getAccessToken(mailbox)).toBe(row.token);
  expect(calls.splice(0)).toEqual([[row.token]]);
  expect(await route.rejectAccessToken(mailbox, 'stale')).toBe(row.token === 'lent');
  expect(calls.splice(0)).toEqual(row.token === 'lent' ? [['lent', 'stale']] : []);

  await route.execute(mailbox, job, signal);
  expect(calls).toEqual('change' in row ? [row.change] : []);
});

test('unsupported operations and messages of an earlier sign-in method are refused', async () => {
  const { remoteMail } = openRoutes();
  const unsupported = { code: 'MAIL_CLOUD_UNSUPPORTED' };
  const yandex = account('yandex', connection);
  await expect(remoteMail.testConnection(yandex)).rejects.toMatchObject(unsupported);
  await expect(remoteMail.readAttachment(account('gmail', connection), ref)).rejects.toMatchObject(
    unsupported,
  );

  const changed = { code: 'MAIL_CLOUD_METHOD_CHANGED' };
  const outlook = account('outlook', connection);
  await expect(remoteMail.updateFlags(outlook, { ...ref, methodEpoch: 2 })).rejects.toMatchObject(changed);
});

test("new mail is ignored if the mailbox's connection has changed since the request", async () => {
  const yandex = account('yandex', connection);
  const profile = createProfileInMemory({ accounts: [yandex] });
  const { remoteMail } = openRoutes(profile);
  const { messages } = await remoteMail.inboxNotificationPage(yandex);
  expect(messages).toMatchObject([{ methodEpoch: 3 }]);
  for (const change of [
    { methodEpoch: 4 },
    { status: 'reconnect_required' },
    { ownerId: 'other' },
  ] as const) {
    await profile.mutate((document) => {
      document.accounts = [account('yandex', { ...connection, ...change })];
    });
    await expect(remoteMail.inboxNotificationPage(yandex)).rejects.toMatchObject({
      code: 'MAIL_CLOUD_METHOD_CHANGED',
    });
  }
});

test("completed changes are applied to the local archive, and a reminder doesn't wait in the queue", async () => {
  const { calls, ...routes } = openRoutes();
  const archived: unknown[] = [];
  const { execute, markUnread } = createChangeExecution({
    ...routes,
    archiveSync: { invalidateFolderCatalog: (accountId) => archived.push(accountId), wake() {} },
    reflectQueuedMutation: async (_account, { operation, input }, result) =>
      void archived.push([operation, input, result]),
    renamedFolder: async () => undefined,
  });
  const outlook = account('outlook', connection);
  const folderInput = { path: 'Дела' };
  const folderJob = { id: 'job', operation: 'deleteMailFolder', input: folderInput, folderChange: {} };
  await execute(outlook, folderJob as unknown as MailMutationJob, signal);
  expect(archived.splice(0)).toEqual(['a', ['deleteMailFolder', folderInput, 'enqueued']]);

  calls.length = 0;
  const message = { accountId: 'a', folder: 'INBOX', uid: 1, methodEpoch: 3 };
  expect(await markUnread(outlook, message, signal)).toEqual({ ok: true });
  expect(archived).toEqual([['updateFlags', { ...message, read: false, exactFolder: true }, { ok: true }]]);
  expect(calls).toEqual([]);
});

test("a letter of a connected Gmail mailbox is composed here and sent through Gmail's API", async () => {
  const { remoteMail, calls } = openRoutes();
  expect(await remoteMail.sendMessage(account('gmail', connection), letter)).toBe('sent');
  expect(calls).toEqual([['sent', expect.objectContaining({ raw: Buffer.from('Смета') })]]);
});

test('a token refused by Gmail is recorded, and the error is passed on unchanged', async () => {
  const { remoteMail, calls } = openRoutes();
  const failure = await remoteMail.listFolders(account('gmail', connection)).catch((error: unknown) => error);
  expect(failure).toMatchObject({ code: 'GMAIL_API_AUTH' });
  expect(calls).toEqual([['refused', failure]]);
});

test('reading attachments stops once the mailbox or its user has changed', async () => {
  const stored = account('outlook', connection);
  const profile = createProfileInMemory({ accounts: [stored], sync: { token: 't', userId: 'u' } });
  const { assertCurrent } = await attachmentSender(profile.load, 'a', { methodEpoch: 3 });
  await profile.mutate((document) => {
    document.accounts = [{ ...stored, displayName: 'Анна' }];
  });
  await assertCurrent();
  await profile.mutate((document) => {
    delete document.sync;
  });
  await expect(assertCurrent()).rejects.toMatchObject({ code: 'MAIL_CLOUD_METHOD_CHANGED' });
  await expect(attachmentSender(profile.load, 'a', {})).rejects.toMatchObject({
    code: 'MAIL_CLOUD_METHOD_CHANGED',
  });
});
