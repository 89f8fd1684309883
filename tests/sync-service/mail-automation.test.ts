/*
 * Checks how the service keeps mail rules and mail reminders, through its HTTP interface and
 * without a running mail server. A fresh service with one connected mailbox is made before each
 * test. Both tests follow a revision number through repeated and outdated requests, and the
 * reminder test also moves the service's clock to reach the due time.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { testAccount } from '../test-account.ts';
import { askSignedIn, type SignedIn } from './ask.ts';
import { connectMailbox } from './connections.ts';

const HOUR = 60 * 60 * 1000;
const anna = { email: 'anna@example.test', password: 'anna-vhod-7' };

let { service, user, ask } = {} as SignedIn;
let connectionId: string;
beforeEach(() => {
  ({ service, user, ask } = askSignedIn(anna.email));
  const login = testAccount(anna, { host: 'localhost', port: 1 });
  connectionId = connectMailbox(user, { provider: 'yandex', email: anna.email }, login).id;
});

test('a mailbox hands over its rules once, and the list is replaced only with its latest revision', async () => {
  const rule = (id: string) => {
    return { id, accountId: connectionId, from: 'shop', subject: '', action: 'read', enabled: true };
  };
  const handOver = { accountIds: [connectionId], rules: [rule('one')] };
  const taken = await ask('POST /v1/mail-rules', handOver);
  expect(taken).toMatchObject({ revision: 1, imported: [connectionId], rules: [rule('one')] });
  // Handing over again is harmless: `toMatchObject` also compares array lengths, so a second copy
  // of the rule would fail here.
  expect(await ask('POST /v1/mail-rules', handOver)).toMatchObject({ rules: [rule('one')] });

  const { revision } = await ask('GET /v1/mail-rules');
  const save = { baseRevision: revision, rules: [rule('two'), rule('one')] };
  expect(await ask('PUT /v1/mail-rules', save)).toMatchObject({ rules: save.rules });
  // The first save used up this base revision, so the identical request is now outdated.
  expect(await ask('PUT /v1/mail-rules', save)).toMatchObject({ error: 'mail_rules_conflict' });
  expect(service.malformed).toEqual([]);
  const foreign = { ...rule('three'), accountId: 'elsewhere' };
  // `revision + 1` is the current revision after the one successful save, so the refusal comes
  // from the unknown account and not from a conflict.
  const wrong = await ask('PUT /v1/mail-rules', { baseRevision: revision + 1, rules: [foreign] });
  expect(wrong).toMatchObject({ status: 400 });
});

test('a reminded letter becomes unread when due, and is listed until it is completed', async () => {
  const markedUnread: unknown[] = [];
  // Replaces only `updateFlags` with a recorder, so the test can count how often the letter is
  // marked unread.
  service.mail.mail = {
    ...service.mail.mail,
    async updateFlags(_account, input) {
      markedUnread.push(input);
      return { ok: true };
    },
  };
  const owner = { 'X-Velmora-Reminders-Owner': user.id };
  const PATH = '/v1/mail-reminders';
  const locator = { connectionId, folder: 'INBOX', kind: 'imap', uid: 7, uidValidity: '5' };
  const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();
  const wish = { id: randomUUID(), dueAt: inHours(1), locator, subject: 'Счёт' };

  expect(await ask(`POST ${PATH}`, wish)).toMatchObject({ error: 'mail_reminder_owner_changed' });
  const { reminder } = await ask(`POST ${PATH}`, wish, owner);
  expect(reminder).toMatchObject({ revision: 1, status: 'pending' });
  // The clock passes the due time of one hour by another hour. `inHours` still counts from the
  // real time, so the later wish for five hours is three hours ahead of the service.
  service.advance(2 * HOUR);
  const due = { status: 'due', revision: 1, unreadMarked: true };
  expect(await ask(`GET ${PATH}`, undefined, owner)).toMatchObject({ reminders: [due] });
  expect(await ask(`POST ${PATH}`, wish, owner)).toMatchObject({ reminder: due });
  const again = { ...wish, id: randomUUID(), dueAt: inHours(5) };
  // The new id does not help: the same letter already has a reminder that is not completed.
  expect(await ask(`POST ${PATH}`, again, owner)).toMatchObject({ error: 'mail_reminder_exists' });
  // One entry proves that listing the due reminder and posting the wish again did not mark the
  // letter a second time.
  expect(markedUnread).toEqual([expect.objectContaining({ uid: 7, read: false })]);

  const done = { revision: 1, completed: true };
  const { reminder: completed } = await ask(`PATCH ${PATH}/${wish.id}`, done, owner);
  expect(completed).toMatchObject({ status: 'completed', revision: 2 });
  expect(completed).not.toHaveProperty('unreadMarked');
  // Completing raised the revision from 1 to 2, so the same request with revision 1 conflicts.
  expect(await ask(`PATCH ${PATH}/${wish.id}`, done, owner)).toMatchObject({
    error: 'mail_reminder_conflict',
  });
  expect(service.malformed).toEqual([]);
});
