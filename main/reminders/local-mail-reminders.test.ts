import { beforeEach, expect, test } from 'vitest';
import { createProfileInMemory, type ProfileInMemory } from '../../tests/profile-in-memory.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { mailboxBinding, mailboxIdentity } from '../accounts/mailbox-identity.ts';
import { followMovedMessages, followRenamedFolders } from '../changes/reminder-places.ts';
import { carryMailbox } from '../connected/carried-mailbox.ts';
import { applyConnection } from '../connected/connected-accounts.ts';
import type { MailReminderNotice } from '../notices/desktop-notices.ts';
import { createLocalMailReminders } from './local-mail-reminders.ts';

const HOUR = 3_600_000;
const account = validateAccount({ id: 'a', provider: 'mailru', email: 'anna@mail.ru', password: 'x' });
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const code = (name: string) => expect.objectContaining({ code: `mail_reminder_${name}` });

let store: ProfileInMemory;
let time: number;
let failure: unknown;
let marked: number[];
let notices: MailReminderNotice[];
let isQuiet: boolean;
let asked: number;
/** The account whose server doesn't answer. */
let hanging: string;
let isGone: boolean;
let reminders: ReturnType<typeof createLocalMailReminders>;

beforeEach(() => {
  store = createProfileInMemory({ accounts: [account] });
  time = Date.parse('2026-12-25T12:00:00.000Z');
  [failure, marked, notices, isQuiet, asked, hanging, isGone] = [undefined, [], [], false, 0, '', false];
  reminders = createLocalMailReminders({
    load: store.load,
    mutate: store.mutate,
    async resolve() {
      if (failure) throw failure;
    },
    async markUnread({ id: accountId }, { uid }) {
      asked += 1;
      if (accountId === hanging) throw Object.assign(new Error('no answer'), { code: 'ETIMEDOUT' });
      if (failure) throw failure;
      if (isGone) throw Object.assign(new Error('gone'), { code: 'NOT_FOUND' });
      marked.push(uid);
      return { ok: true };
    },
    async findPresentPlace(_, { folder, uid }) {
      asked += 1;
      if (failure) throw failure;
      if (isGone) return undefined;
      return { folder, uid: uid + 50, uidValidity: '9223372036854775809' };
    },
    now: () => time,
  });
});
const at = (hours: number) => new Date(time + hours * HOUR).toISOString();
const message = (uid: number) => ({ accountId: 'a', folder: 'INBOX', uid, uidValidity: '7' });
const add = (number: number, hours: number, uid = number, accountId = 'a', uidValidity = '7') =>
  reminders.operations.createMailReminder({
    syncOwner: ':local',
    id: id(number),
    dueAt: at(hours),
    subject: `Письмо ${uid}`,
    message: { ...message(uid), accountId, uidValidity },
  });
const poll = () =>
  reminders.poll({
    notify: (notice) => notices.push(notice),
    isCurrent: () => true,
    canNotify: () => !isQuiet,
  });
const states = async () =>
  (await reminders.operations.listMailReminders()).map(({ status, revision }) => `${status} ${revision}`);

test('a due reminder marks its letter as unread and is announced once', async () => {
  await add(1, 1);
  await poll();
  time += 2 * HOUR;
  await poll();
  await poll();
  expect(marked).toEqual([1]);
  expect(notices).toMatchObject([{ subject: 'Письмо 1', showNative: true, refreshMailbox: true }]);
  expect(await reminders.operations.openMailReminder({ syncOwner: ':local', id: id(1) })).toEqual(message(1));
});

test('reminders due in quiet hours are announced afterwards', async () => {
  await add(1, 1);
  time += 2 * HOUR;
  isQuiet = true;
  await poll();
  isQuiet = false;
  await poll();
  await poll();
  expect(notices.map(({ showNative, refreshMailbox }) => [showNative, refreshMailbox])).toEqual([
    [false, true],
    [true, false],
  ]);
});

test('an unreachable server is asked again, and a deleted letter ends its reminder silently', async () => {
  await add(1, 1);
  time += 2 * HOUR;
  failure = new Error('no connection');
  await poll();
  failure = undefined;
  await poll();
  expect(await states()).toEqual(['pending 1']);
  time += 60_000;
  await poll();
  expect(marked).toEqual([1]);

  await add(2, 1);
  time += 2 * HOUR;
  failure = Object.assign(new Error('gone'), { code: 'NOT_FOUND' });
  await poll();
  expect(notices).toHaveLength(1);
  expect(await states()).toEqual(['due 1', 'due 1']);
  await expect(reminders.operations.openMailReminder({ syncOwner: ':local', id: id(2) })).rejects.toThrow(
    code('stale'),
  );
});

test("an unresponsive server doesn't delay reminders of other mailboxes", async () => {
  await store.mutate(({ accounts }) => void accounts.push({ ...account, id: 'b' }));
  for (let number = 1; number <= 20; number += 1) await add(number, 1);
  await add(21, 1, 21, 'b');
  time += 2 * HOUR;
  hanging = 'a';
  await poll();
  expect([asked, marked]).toEqual([5, [21]]);

  // The clock is corrected backwards. The earlier pause must not be extended by the difference.
  hanging = '';
  time -= HOUR / 2;
  await poll();
  expect(marked).toHaveLength(21);
});

test('a reminder of a letter that is being moved waits for its new place', async () => {
  await add(1, 1);
  time += 2 * HOUR;
  failure = Object.assign(new Error('gone'), { code: 'NOT_FOUND' });
  const { folder, uid, uidValidity } = message(1);
  await store.mutate((profile) => {
    const place = { folder, uid, uidValidity };
    profile.mailMutations = [
      {
        ...mailboxBinding(account),
        id: 'job',
        operation: 'batchMessages',
        input: { folder, uidValidity, uids: [uid], action: 'archive' },
        messages: [{ source: place, target: { ...place, folder: 'Архив' } }],
      },
    ];
  });
  await poll();
  expect(await states()).toEqual(['pending 1']);
  await store.mutate((profile) => {
    const move = { sourceUid: uid, folder: 'Архив', uid: 40, uidValidity: '9' };
    followMovedMessages(profile, 'a', { folder, uidValidity }, [move]);
    failure = undefined;
  });
  const opened = await reminders.operations.openMailReminder({ syncOwner: ':local', id: id(1) });
  expect(opened).toMatchObject({ folder: 'Архив', uid: 40 });
  time += 60_000;
  await poll();
  expect(notices).toHaveLength(1);
});

test('a reminder is changed or deleted only in the revision that the page shows', async () => {
  await add(1, 1);
  expect(await add(1, 1)).toMatchObject({ revision: 1 });
  await expect(add(2, 5, 1)).rejects.toThrow(code('exists'));
  await expect(add(3, 0)).rejects.toThrow(code('invalid'));
  const change = { syncOwner: ':local', id: id(1), revision: 1 };
  await reminders.operations.updateMailReminder({ ...change, dueAt: at(5) });
  await expect(reminders.operations.deleteMailReminder(change)).rejects.toThrow(code('conflict'));
  expect(
    await reminders.operations.updateMailReminder({ ...change, revision: 2, completed: true }),
  ).toMatchObject({
    status: 'completed',
    revision: 3,
  });
  expect(await states()).toEqual([]);
});

test('after a change of login, letters of the old mailbox are not changed', async () => {
  await add(1, 1);
  await store.mutate(({ accounts }) => void Object.assign(accounts[0] ?? {}, { username: 'other' }));
  time += 2 * HOUR;
  await poll();
  expect([marked, notices]).toEqual([[], []]);
});

test('a reminder still works after the sync service has taken over its mailbox', async () => {
  const own = validateAccount({
    ...{ id: 'a', provider: 'custom', email: 'anna@dom.ru', password: 'x' },
    imap: { host: 'imap.dom.ru', port: 993, secure: true },
    smtp: { host: 'smtp.dom.ru', port: 465, secure: true },
  });
  await store.mutate(({ accounts }) => void accounts.splice(0, 1, own));
  await add(1, 1);
  await store.mutate((profile) => {
    const kind = { provider: 'custom', email: own.email, status: 'connected', revision: 1 } as const;
    const connection = { ...kind, id: id(7), archiveMailboxId: mailboxIdentity(own) };
    expect(applyConnection(profile, connection, 'anna', { preferred: own })?.cloudConnection).toBeDefined();
  });
  time += 2 * HOUR;
  await poll();
  expect(marked).toEqual([1]);
  expect(await reminders.operations.openMailReminder({ syncOwner: ':local', id: id(1) })).toEqual(message(1));
  await expect(add(2, 1)).rejects.toThrow(code('stale'));
});

test.each([
  { change: 'only its server has another name', uidValidity: '1735120000', edit: {}, comes: [1] },
  { change: 'its login', uidValidity: '1735120000', edit: { username: 'boris' }, comes: [] },
  { change: 'its address', uidValidity: '1735120000', edit: { email: 'boris@dom.ru' }, comes: [] },
  { change: 'its server, which may count alike', uidValidity: '7', edit: {}, comes: [] },
])(
  'after an account was edited, a reminder affects only its own letter: $change',
  async ({ uidValidity, edit, comes }) => {
    const onServer = (host: string, more = {}) =>
      validateAccount({
        ...{ id: 'a', provider: 'custom', email: 'anna@dom.ru', password: 'x', ...more },
        imap: { host: `${host}.dom.ru`, port: 993, secure: true },
        smtp: { host: 'smtp.dom.ru', port: 465, secure: true },
      });
    const [before, after] = [onServer('mail'), onServer('imap', edit)];
    await store.mutate(({ accounts }) => void accounts.splice(0, 1, before));
    await add(1, 1, 1, 'a', uidValidity);
    await store.mutate((profile) => {
      profile.accounts = [after];
      carryMailbox(profile, before, after);
    });
    time += 2 * HOUR;
    await poll();
    expect(marked).toEqual(comes);
  },
);

/** Adds a reminder in a Gmail mailbox whose sign-in the sync service then takes over. */
async function addAtGmail() {
  const typed = { email: 'anna@gmail.com', username: 'Anna@Gmail.com', password: 'x' };
  const own = validateAccount({ id: 'a', provider: 'gmail', ...typed });
  await store.mutate(({ accounts }) => void accounts.splice(0, 1, own));
  await add(1, 1);
  await store.mutate((profile) => {
    const kind = { provider: 'gmail', email: own.email, status: 'connected', revision: 1 } as const;
    const connection = { ...kind, id: id(7), clientId: 'c' };
    expect(applyConnection(profile, connection, 'anna', { preferred: own })?.cloudConnection).toBeDefined();
  });
}

test('a reminder finds its letter under its new number after the sync service has taken over the Gmail mailbox', async () => {
  await addAtGmail();
  time += 2 * HOUR;
  failure = new Error('no connection');
  await poll();
  expect(await states()).toEqual(['pending 1']);
  failure = undefined;
  time += 60_000;
  await poll();
  expect(marked).toEqual([51]);
});

test('Gmail is asked once a minute for a deleted letter, whose reminder ends when it is due', async () => {
  await addAtGmail();
  isGone = true;
  for (let look = 0; look < 8; look += 1) {
    await poll();
    time += 15_000;
  }
  expect(asked).toBe(2);
  time += 2 * HOUR;
  await poll();
  expect(await states()).toEqual(['due 1']);
  expect(notices).toEqual([]);
});

test('a reminder follows its letter after a move and a rename of the folder', async () => {
  await add(1, 1);
  await add(2, 1);
  await store.mutate((profile) => {
    const move = { sourceUid: 1, folder: 'Счета', uid: 40, uidValidity: '9', destination: 'INBOX' };
    followMovedMessages(profile, 'a', { folder: 'INBOX', uidValidity: '7' }, [move]);
    followRenamedFolders(profile, 'a', new Map([['Счета', 'Бумаги']]));
  });
  const open = (number: number) =>
    reminders.operations.openMailReminder({ syncOwner: ':local', id: id(number) });
  expect(await open(1)).toEqual({ accountId: 'a', folder: 'Бумаги', uid: 40, uidValidity: '9' });
  expect(await open(2)).toEqual(message(2));
});
