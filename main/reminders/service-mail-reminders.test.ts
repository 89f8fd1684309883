/*
 * Plays several computers of one user against a simulated sync service and checks that reminders
 * are announced once per computer, follow moved letters and survive lost answers. Each computer
 * has its own profile, session and account id, while the service, the user and the mailbox
 * connection are shared. Moves are first recorded in a computer's profile, and its next poll
 * carries them to the service. The service is created anew before each test, and its clock is
 * moved by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { lost, refused, unreachable } from '../../tests/stand-ins/plays.ts';
import { connectMailbox } from '../../tests/sync-service/connections.ts';
import { createSyncService, type SyncService } from '../../tests/sync-service/sync-service.ts';
import { connectedAccount, testAccount } from '../../tests/test-account.ts';
import { createMailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { followMovedMessages } from '../changes/reminder-places.ts';
import type { MailReminderNotice } from '../notices/desktop-notices.ts';
import { createDesktopMailReminders, type GmailReminders } from './service-mail-reminders.ts';

const HOUR = 3_600_000;
const ID = '00000000-0000-4000-8000-000000000001';
const anna = { email: 'anna@example.test', password: 'anna-vhod-7' };
/**
 * The place of the letter before a move. Each computer puts in its own account id, so a test can
 * tell whether an opened letter was translated for the right computer.
 */
const letter = { accountId: '', folder: 'INBOX', uid: 7, uidValidity: '5' };
const moved = { folder: 'Архив', uid: 40, uidValidity: '9' };
const code = (name: string) => expect.objectContaining({ code: name });

let service: SyncService;
let syncOwner: string;
let connectionId: string;
beforeEach(() => {
  service = createSyncService();
  const user = service.addUser({ email: anna.email, credential: 'x'.repeat(43) });
  syncOwner = user.id;
  const login = testAccount(anna, { host: 'localhost', port: 1 });
  connectionId = connectMailbox(user, { provider: 'yandex', email: anna.email }, login).id;
  // By default the service still finds the letter at its first place. Tests in which the letter is
  // gone replace `resolveMailReminder`.
  service.mail.mail = {
    ...service.mail.mail,
    updateFlags: async () => ({ ok: true }),
    resolveMailReminder: async () => letter,
  };
});
afterEach(() => {
  // One test replaces `Date`, so the real clock is restored here even when that test fails.
  vi.useRealTimers();
  // Applies to each test: the service must not have noted a malformed request, even if the visible
  // result was right.
  expect(service.malformed).toEqual([]);
});

/**
 * Each call opens a new session of the same user with an empty memory of announced and moved
 * reminders. The local account id contains the token and so differs between computers, while the
 * connection id is the same.
 */
function computer({ connected = true } = {}) {
  const { token } = service.openSession(service.user(anna.email));
  const login = { ...testAccount(anna, { host: 'localhost', port: 1 }), id: `account of ${token}` };
  const account = connectedAccount(login, { id: connectionId, ownerId: syncOwner });
  const store = createProfileInMemory({
    accounts: connected ? [account] : [],
    sync: { serverUrl: service.origin, token, userId: syncOwner, credentialVersion: 2 },
  });
  const { operations, poll } = createDesktopMailReminders({
    ...store,
    origin: service.origin,
    fetchImpl: service.fetch,
    enabled: () => true,
    gmail: {} as GmailReminders,
  });
  const message = { ...letter, accountId: account.id };
  return {
    ...operations,
    store,
    message,
    // The reminder is due in one hour, so advancing the service by two hours makes it due.
    remind: () =>
      operations.createMailReminder({
        syncOwner,
        id: ID,
        subject: 'Счёт',
        message,
        dueAt: new Date(Date.now() + HOUR).toISOString(),
      }),
    // Records a move in this computer's profile alone. The service hears of it when this computer
    // next polls or lists its reminders.
    moveLetter: (from = letter, to = moved) =>
      store.mutate((profile) =>
        followMovedMessages(profile, account.id, from, [{ sourceUid: from.uid, ...to }]),
      ),
    // Runs one complete poll and returns the announced subjects. Many tests call it just for its
    // other effects: renewing reminders and recording where their letters are.
    async announced({ isQuiet = false } = {}) {
      const notices: MailReminderNotice[] = [];
      await poll({
        notify: (notice) => notices.push(notice),
        isCurrent: () => true,
        canNotify: () => !isQuiet,
      });
      return notices.map(({ subject }) => subject);
    },
  };
}

test('a reminder set on one computer is announced once on each computer and opens the letter there', async () => {
  const [first, second] = [computer(), computer()];
  await first.remind();
  expect(await second.announced()).toEqual([]);
  service.advance(2 * HOUR);
  // The array's items are awaited in order, so the second poll of each computer sees what the
  // first one stored and must stay silent.
  expect([await first.announced(), await first.announced()]).toEqual([['Счёт'], []]);
  expect([await second.announced(), await second.announced()]).toEqual([['Счёт'], []]);
  expect(await second.openMailReminder({ syncOwner, id: ID })).toEqual(second.message);

  const dueAt = new Date(Date.now() + 5 * HOUR).toISOString();
  // The change replaces revision 1, so the other computer's deletion with revision 1 must be
  // refused and not undo the new time.
  await second.updateMailReminder({ syncOwner, id: ID, revision: 1, dueAt });
  await expect(first.deleteMailReminder({ syncOwner, id: ID, revision: 1 })).rejects.toThrow(
    code('mail_reminder_conflict'),
  );
  // The new revision gives a new announcement key, so the first computer announces the same
  // reminder a second time.
  service.advance(5 * HOUR);
  expect(await first.announced()).toEqual(['Счёт']);
});

test.each(['looks for the letter where it was', 'does not look'])(
  'a reminder opens its letter after another computer has moved it: the service %s',
  async (look) => {
    const [first, second] = [computer(), computer()];
    await first.remind();
    await second.announced();
    // A reminder that is already due isn't set again under a new id, so each computer has to find
    // the letter from its own record of the move.
    service.advance(2 * HOUR);
    // With the rejection, opening falls back to the listed place plus the local move. Without it,
    // the service answers with the old place and the local move is applied to that answer.
    if (look !== 'does not look') {
      service.mail.mail.resolveMailReminder = () => Promise.reject(new Error('The letter is gone.'));
    }
    for (const { moveLetter, message, openMailReminder, announced } of [first, second]) {
      await moveLetter();
      await announced();
      expect(await openMailReminder({ syncOwner, id: ID })).toEqual({
        accountId: message.accountId,
        ...moved,
      });
    }
    await first.deleteMailReminder({ syncOwner, id: ID, revision: 1 });
    // The poll after the deletion must also clear the record of the followed letter, or such
    // records would pile up.
    await first.announced();
    expect((await first.store.load()).followedReminders).toEqual({});
  },
);

test('the reminder of a moved letter is renewed once at the new place, even if answers are lost', async () => {
  const [first, second] = [computer(), computer()];
  await first.remind();
  await first.moveLetter();
  // The service creates the new reminder, but its answer is lost and the list that follows fails
  // too. The computer therefore can't know yet that the new reminder exists.
  service.next('POST /v1/mail-reminders', async (answer) => {
    service.next('GET /v1/mail-reminders', unreachable());
    return lost(answer, '');
  });
  await expect(first.announced()).rejects.toThrow();
  const last = { folder: 'Дела', uid: 3, uidValidity: '9' };
  // The letter moves again before the first renewal is finished, so the place stored for the new
  // reminder has to be followed once more.
  await first.moveLetter({ ...letter, ...moved }, last);
  // A deletion fails as well, which leaves a superseded reminder behind for the next poll to
  // remove.
  service.next('DELETE /v1/mail-reminders/{id}', unreachable());
  await first.announced();
  await first.announced();
  const reminders = await second.listMailReminders({ syncOwner });
  // `toMatchObject` also compares the array's length, so this proves that no duplicate is left.
  expect(reminders).toMatchObject([{ subject: 'Счёт', status: 'pending', locator: last }]);
  const [{ id = '' } = {}] = reminders;
  expect(await second.openMailReminder({ syncOwner, id })).toMatchObject(last);
  service.advance(2 * HOUR);
  expect(await second.announced()).toEqual(['Счёт']);
});

test('a reminder follows a letter that two computers move at nearly the same time', async () => {
  const [first, second] = [computer(), computer()];
  await first.remind();
  // The second computer polls before any move, so it knows the reminder at the letter's first
  // place.
  await second.announced();
  await first.moveLetter();

  const last = { folder: 'Дела', uid: 3, uidValidity: '9' };
  // The result of the second move as the queue receives it: the letter with number 40 in the first
  // destination gets number 3 in the last folder.
  const undo = [{ sourceUid: moved.uid, ...last, destination: moved.folder }];
  const queue = createMailMutationQueue({
    ...second.store,
    execute: async () => ({ moved: true, undo }),
    describeError: String,
    changed: () => {},
    folderSettled: () => {},
    server: { listFolders: async () => [], listMessages: async () => ({ messages: [], next: null }) },
    requireAnswer: async () => {},
  });
  const { accounts } = await second.store.load();
  // The queue takes a list of numbers in `uids`, so the single `uid` is separated from the rest of
  // the place.
  const { uid, ...place } = moved;
  const move = { ...place, uids: [uid], action: 'move' as const, destination: last.folder };
  await queue.queueMessages(accounts[0] as MailAccount, 'batchMessages', move, { target: last.folder });
  // The move runs in the background. The polls below need its result in the profile, so the test
  // waits until nothing is pending.
  await vi.waitFor(async () => expect(queue.status(await second.store.load())).toMatchObject({ pending: 0 }));
  await queue.stop();

  // The first computer reports its move, then the second one adds its own. The last poll checks
  // that the first computer neither moves the reminder back nor creates a second one.
  for (const { announced } of [first, second, second, first]) await announced();
  expect(await first.listMailReminders({ syncOwner })).toMatchObject([{ locator: last }]);
});

test('a reminder follows its letter even on a computer whose clock is ahead', async () => {
  const first = computer();
  await first.remind();
  // Just `Date` is replaced, so timeouts still run. The service is set back by the same two hours:
  // for it the reminder is pending, while by this computer's clock it is overdue. Renewal has to
  // go by the status from the service.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * HOUR });
  service.advance(-2 * HOUR);
  await first.moveLetter();
  await first.announced();
  expect(await first.listMailReminders({ syncOwner })).toMatchObject([{ locator: moved }]);
});

test('the reminder of a letter moved in quiet hours is announced once, even if the old reminder was left over', async () => {
  const first = computer();
  await first.remind();
  await first.moveLetter();
  service.next('DELETE /v1/mail-reminders/{id}', unreachable());
  // Quiet hours suppress the announcement but not the renewal. The failed deletion leaves the old
  // reminder next to the new one.
  await first.announced({ isQuiet: true });
  // A new computer has no record of the move, so its list shows what the service really holds.
  expect(await computer().listMailReminders({ syncOwner })).toMatchObject([
    { locator: { folder: letter.folder } },
    { locator: moved },
  ]);
  // Both reminders are due now. The old one must still be deleted because its replacement exists,
  // or the letter would be announced twice.
  service.advance(2 * HOUR);
  expect(await first.announced()).toEqual(['Счёт']);
});

test('a reminder renewed while the list is open can still be changed and deleted', async () => {
  const { remind, moveLetter, announced, updateMailReminder, deleteMailReminder } = computer();
  await remind();
  await moveLetter();
  await announced();
  const dueAt = new Date(Date.now() + 5 * HOUR).toISOString();
  // The page still sends the replaced id with revision 1. The answer carries the id of the
  // replacement, which the deletion then uses.
  const { id, revision } = await updateMailReminder({ syncOwner, id: ID, revision: 1, dueAt });
  await deleteMailReminder({ syncOwner, id, revision });
  expect(await computer().listMailReminders({ syncOwner })).toEqual([]);
});

test('a mailbox with the method epoch 0 has reminders too', async () => {
  const { store, message, createMailReminder, openMailReminder } = computer();
  await store.mutate(({ accounts: [account] }) => {
    if (account?.cloudConnection) account.cloudConnection.methodEpoch = 0;
  });
  const dueAt = new Date(Date.now() + HOUR).toISOString();
  // An epoch of 0 counts as absent, so the opened letter is expected without the field.
  await createMailReminder({ syncOwner, id: ID, dueAt, message: { ...message, methodEpoch: 0 } });
  expect(await openMailReminder({ syncOwner, id: ID })).toEqual(message);
});

test("a computer without the mailbox announces nothing and can't open the letter", async () => {
  await computer().remind();
  service.advance(2 * HOUR);
  const other = computer({ connected: false });
  expect(await other.announced()).toEqual([]);
  // The service can answer, but no mailbox in this profile matches the connection, so opening ends
  // as stale.
  await expect(other.openMailReminder({ syncOwner, id: ID })).rejects.toThrow(code('mail_reminder_stale'));
});

test('a reminder can be set again after its answer was lost', async () => {
  const first = computer();
  const creation = {
    syncOwner,
    id: ID,
    message: first.message,
    dueAt: new Date(Date.now() + HOUR).toISOString(),
  };
  service.next('POST /v1/mail-reminders', lost);
  await expect(first.createMailReminder(creation)).rejects.toThrow(code('mail_reminders_unavailable'));
  // Repeats the request with the same id, so the service can recognise the reminder that it has
  // already stored.
  await first.createMailReminder(creation);
  expect(await first.listMailReminders({ syncOwner })).toHaveLength(1);
});

test('an answer is ignored after signing out', async () => {
  const first = computer();
  await expect(first.listMailReminders({ syncOwner: 'somebody-else' })).rejects.toThrow(
    code('mail_reminder_owner_changed'),
  );
  service.next('GET /v1/mail-reminders', refused(500, { error: 'mail_reminder_lookup_timeout' }));
  await expect(first.listMailReminders({ syncOwner })).rejects.toThrow(code('mail_reminder_lookup_timeout'));
  // Deliberately not awaited: the sign-out below has to happen while the request is under way.
  const answer = first.listMailReminders({ syncOwner });
  await first.store.mutate((profile) => {
    profile.sync = {};
  });
  await expect(answer).rejects.toThrow(code('mail_reminder_owner_changed'));
});
