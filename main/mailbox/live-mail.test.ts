import { expect, test } from 'vitest';
import type { CloudConnection, MailAccount, MailProviderKey } from '../../shared/accounts/account.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { attachmentSender } from './attachment-sender.ts';
import { createChangeExecution } from './change-execution.ts';
import { createLiveMail, type GmailMail } from './live-mail.ts';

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

/** A provider whose operations answer with a message that names it. */
function named(name: string, operations: (keyof MailProvider)[]): MailProvider {
  const answer = async () => ({ messages: [{ accountId: 'a', folder: name, uid: 1 }] });
  return Object.fromEntries(operations.map((operation) => [operation, answer])) as unknown as MailProvider;
}
const everything: (keyof MailProvider)[] = ['listMessages', 'sendMessage', 'readAttachment', 'updateFlags'];
const gmailMail: GmailMail = {
  ...named('gmail', ['listMessages', 'inboxNotificationPage']),
  noteAccessFailure: async () => {},
};
const directMail = named('direct', everything);
const gatewayMail = named('gateway', ['listMessages', 'inboxNotificationPage']);
const { load } = createProfileInMemory();
const liveMail = createLiveMail({ load, directMail, gatewayMail, gmailMail });

test.each<[MailProviderKey, CloudConnection | undefined, keyof MailProvider, string, number | undefined]>([
  ['yandex', undefined, 'listMessages', 'direct', undefined],
  ['outlook', connection, 'listMessages', 'direct', 3],
  ['yandex', connection, 'listMessages', 'gateway', 3],
  ['custom', connection, 'listMessages', 'gateway', 3],
  ['gmail', connection, 'listMessages', 'gmail', 3],
  ['gmail', connection, 'sendMessage', 'direct', undefined],
])('%s (connected: %j): %s goes to %s', async (provider, cloudConnection, operation, served, methodEpoch) => {
  const run = liveMail[operation] as (account: MailAccount, options: object) => Promise<unknown>;
  const message = { accountId: 'a', folder: served, uid: 1, ...(methodEpoch && { methodEpoch }) };
  expect(await run(account(provider, cloudConnection), {})).toEqual({ messages: [message] });
});

test('what nobody serves, and messages of an earlier sign-in method, are refused', async () => {
  const unsupported = { code: 'MAIL_CLOUD_UNSUPPORTED' };
  const ref = { folder: 'INBOX', uid: 1, index: 0, methodEpoch: 3 };
  const yandex = account('yandex', connection);
  await expect(liveMail.readAttachment(yandex, ref)).rejects.toMatchObject(unsupported);
  const alone = createLiveMail({ load, directMail });
  for (const provider of ['gmail', 'yandex', 'custom'] as const) {
    const connected = account(provider, connection);
    await expect(alone.listMessages(connected, {})).rejects.toMatchObject(unsupported);
    await expect(alone.sendMessage(connected, {} as never)).rejects.toMatchObject(unsupported);
  }

  const changed = { code: 'MAIL_CLOUD_METHOD_CHANGED' };
  const outlook = account('outlook', connection);
  await expect(liveMail.updateFlags(outlook, { ...ref, methodEpoch: 2 })).rejects.toMatchObject(changed);
  // The mailbox is gone from the profile by the time the server answers.
  await expect(liveMail.inboxNotificationPage(yandex)).rejects.toMatchObject(changed);
});

test('a queued change of a connected mailbox is left to the sync service', async () => {
  const enqueued: unknown[] = [];
  const cloudMail = {
    async enqueueMutation(_account: MailAccount, jobId: string, operation: string, args: unknown[]) {
      enqueued.push([jobId, operation, args]);
      return { ok: true as const };
    },
  };
  const { execute } = createChangeExecution({ liveMail, cloudMail });
  const input = { folder: 'INBOX', uid: 1, read: true };
  const job = { id: 'job', operation: 'updateFlags', input } as Parameters<typeof execute>[1];
  const { signal } = new AbortController();
  await execute(account('yandex'), job, signal);
  expect(enqueued).toEqual([]);
  await execute(account('outlook', connection), job, signal);
  expect(enqueued).toEqual([['job', 'updateFlags', [input]]]);
});

test('attachments stop being read once the mailbox or the user behind it is another', async () => {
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
