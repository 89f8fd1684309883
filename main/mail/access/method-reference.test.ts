import { expect, test } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { mailAccessThrough } from './mail-access-through.ts';
import { guardLiveMailOperation, stampLiveMailResult } from './method-reference.ts';

const account = (methodEpoch?: number) =>
  ({ id: 'a', cloudConnection: { id: 'c', methodEpoch } }) as unknown as MailAccount;
const ref = (methodEpoch?: number | null) =>
  ({ accountId: 'a', folder: 'INBOX', uid: 1, ...(methodEpoch !== undefined && { methodEpoch }) }) as {
    accountId: string;
    folder: string;
    uid: number;
  };

/** A provider that gives every request the same answer. */
const answering = (answer: unknown) =>
  mailAccessThrough(async (account, operation, args) => {
    guardLiveMailOperation(account, operation, args);
    return stampLiveMailResult(account, operation, answer);
  });

test.each([
  { epoch: undefined, reference: undefined, current: true },
  { epoch: undefined, reference: 0, current: true },
  { epoch: undefined, reference: 1, current: false },
  { epoch: undefined, reference: null, current: false },
  { epoch: 2, reference: undefined, current: false },
  { epoch: 2, reference: 2, current: true },
])('a reference of epoch $reference is current under $epoch: $current', async (row) => {
  const { epoch, reference, current } = row;
  const mail = answering(undefined);
  const refused = 'Способ входа в почту изменился. Обновите список писем.';
  const asked = [
    mail.withRawMessages(account(epoch), [ref(epoch), ref(reference)], async () => {}),
    mail.readMessage(account(epoch), ref(reference)),
    mail.listThread(account(epoch), ref(reference)),
    mail.updateFlags(account(epoch), { ...ref(reference), read: true }),
    mail.batchMessages(account(epoch), { ...ref(reference), uids: [1], action: 'read' }),
    mail.readAttachment(account(epoch), { ...ref(reference), index: 0 }),
    mail.readAttachments(account(epoch), ref(reference), [0]),
  ];
  await Promise.all(asked.map((answer) => (current ? answer : expect(answer).rejects.toThrow(refused))));
});

test('live results carry the current epoch; archived pages and other accounts keep theirs', async () => {
  const live = { messages: [{ accountId: 'a', methodEpoch: 2 }, { accountId: 'b' }] };
  const stamped = { messages: [{ accountId: 'a', methodEpoch: 3 }, { accountId: 'b' }] };
  const cached = { ...live, cached: true };
  expect(await answering(live).listMessages(account(3), { folder: 'INBOX' })).toEqual(stamped);
  expect(await answering(cached).listMessages(account(3), { folder: 'INBOX' })).toBe(cached);
  const folders = {
    pages: [
      { path: 'A', page: live },
      { path: 'B', error: 'x' },
    ],
  };
  expect(await answering(folders).listAcrossFolders(account(3), { positions: new Map() })).toEqual({
    pages: [
      { path: 'A', page: stamped },
      { path: 'B', error: 'x' },
    ],
  });
  expect(await answering(live).listMessages(account(), { folder: 'INBOX' })).toBe(live);
  // Must match the archive, or the page would show the letter twice.
  expect(await answering(live).listMessages(account(0), { folder: 'INBOX' })).toEqual(live);
});
