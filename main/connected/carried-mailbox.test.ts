/*
 * Tests what becomes of downloaded letters and queued changes when an account is replaced by
 * another way of signing in. Each case builds accounts with the same id, passes them through
 * profileAfter(), which calls carryMailbox(), and then opens an archive or a queue on the
 * resulting profile. Letters and changes must survive if the mailbox is still the same one, and
 * must not reach the new account if it may be another. The two archives are opened afresh for each
 * test: one for IMAP copies and one for copies made through the Gmail API.
 */
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { openTestArchive, putLetter, type TestArchive } from '../../tests/archive/test-archive.ts';
import { createProfileInMemory, type ProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testMessage } from '../../tests/test-message.ts';
import { validateAccount } from '../accounts/mail-account.ts';
import { mailboxIdentity } from '../accounts/mailbox-identity.ts';
import type { GmailArchiveSource } from '../archive/gmail/archive-source.ts';
import { createLocalArchive } from '../archive/local-archive.ts';
import type { ImapFolderState } from '../archive/store/archive-folder-state.ts';
import { copyMark } from '../archive/store/copy-mark.ts';
import type { ExecuteMutation } from '../changes/mail-mutation.ts';
import { createMailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { jobsOf } from '../changes/queued-jobs.ts';
import type { ArchiveMailboxWindow, MailAccess } from '../mail/access/mail-access.ts';
import { requireCurrentMethodRef } from '../mail/access/method-reference.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { carryMailbox } from './carried-mailbox.ts';

/**
 * Only the host varies, so server('new') stands for a move of the mailbox to another server.
 */
const server = (host: string) => ({ host: `${host}.studio.example`, port: 993, secure: true });
/**
 * An account with its own password and servers. The overrides come last, so a test can change just
 * the login or just the IMAP server.
 */
const direct = (more = {}) =>
  validateAccount({
    ...{ id: 'a', provider: 'custom', email: 'anna@studio.example', password: 'пароль' },
    ...{ imap: server('imap'), smtp: server('smtp') },
    ...more,
  });
/**
 * The same mailbox reached through the service, without a password or servers. Its
 * archiveMailboxId is the identity of direct(), which is what ties the two together. There is no
 * methodEpoch unless a test adds one.
 */
const managed = (more = {}) => {
  const link = { id: 'c1', ownerId: 'o', status: 'disconnected', revision: 1, ...more };
  const cloudConnection = { archiveMailboxId: mailboxIdentity(direct()), ...link };
  return validateAccount({ id: 'a', provider: 'custom', email: 'anna@studio.example', cloudConnection });
};

let imap: TestArchive;
let gmail: TestArchive;
beforeEach(async () => {
  imap = await openTestArchive();
  gmail = await openTestArchive({ orderByDate: true });
});
afterEach(async () => {
  await imap[Symbol.asyncDispose]();
  await gmail[Symbol.asyncDispose]();
});

/** Stores a letter in the archive as a download of this account would. */
async function storeLetter(first: MailAccount): Promise<void> {
  // The mark says which mailbox the copy belongs to. It goes on both the folder list and the
  // folder state, as the tests look at both.
  const mark = copyMark(first);
  await imap.archive.replaceFolders('a', [{ path: 'INBOX', name: 'INBOX', specialUse: null, ...mark }]);
  // Describes a finished download of a single letter: UID 1 is both the newest and the oldest, and
  // nothing is left to backfill. The audit is set an hour ahead so that it doesn't fall due during
  // a test.
  const state: ImapFolderState = {
    ...{ ...mark, uidValidity: '7', floorUid: 1, headUid: 1, backfillTo: 0, ready: true, failed: [] },
    ...{ auditTo: 0, auditAfter: Date.now() + 3_600_000 },
  };
  await imap.archive.setFolder('a', 'INBOX', state);
  await putLetter(imap.archive, { ...testMessage(1), preview: 'Здравствуйте!' });
}

/** The profile after the first account has been replaced by each of the others in turn. */
async function profileAfter([first, ...others]: MailAccount[], changes: Partial<ProfileDocument> = {}) {
  const profile = createProfileInMemory({ ...(first && { accounts: [first] }), ...changes });
  // Each replacement is a mutation of its own, so a later one starts from what the earlier one
  // left in the profile.
  for (const account of others) {
    await profile.mutate((document) => {
      const [before] = document.accounts;
      document.accounts = [account];
      // From one service connection to another nothing is carried. In the chain managed, direct,
      // c2, c2 with epoch 1, direct, carryMailbox() therefore runs for three of the four
      // replacements.
      if (before && !(before.cloudConnection && account.cloudConnection)) {
        carryMailbox(document, before, account);
      }
    });
  }
  return profile;
}

async function openArchive(accounts: MailAccount[], server: Partial<MailAccess> = {}) {
  const profile = await profileAfter(accounts);
  const current = await profile.load();
  // Every mail method that a test doesn't supply ends here. A listing can then succeed only from
  // the local copy, which is how the tests tell whether the copy was used.
  const away = async () => {
    throw new UserError('Сервер недоступен.', { code: 'ECONNREFUSED' });
  };
  return createLocalArchive({
    load: profile.load,
    // A snapshot taken after all replacements. Later changes to the profile don't show in it.
    current: () => current,
    archive: imap.archive,
    gmailArchive: gmail.archive,
    gmail: {} as GmailArchiveSource,
    remoteMail: new Proxy({} as MailAccess, { get: (_, name: keyof MailAccess) => server[name] ?? away }),
    archiveChanged() {},
  });
}

/**
 * What a listing shows when the stored letter is found. Its methodEpoch must be that of the
 * present account, so the case that ends with epoch 1 overrides it.
 */
const letter = { subject: 'Письмо 1', preview: 'Здравствуйте!', methodEpoch: undefined };
// The letter is stored for the first account and listed for the last. An undefined result means
// that the copy was not used and the unreachable server was asked instead.
test.each<{ who: string; accounts: [MailAccount, ...MailAccount[]]; listed: unknown }>([
  { who: 'its own password opens it again', accounts: [managed(), direct()], listed: [letter] },
  {
    who: 'the service had changed its way to sign in',
    accounts: [managed({ methodEpoch: 2 }), direct()],
    listed: [letter],
  },
  {
    who: 'it is handed over, taken back and connected anew',
    accounts: [managed(), direct(), managed({ id: 'c2', methodEpoch: 1 })],
    listed: [{ ...letter, methodEpoch: 1 }],
  },
  {
    who: 'the service had changed its way to sign in after it was connected anew',
    accounts: [managed(), direct(), managed({ id: 'c2' }), managed({ id: 'c2', methodEpoch: 1 }), direct()],
    listed: [letter],
  },
  {
    who: 'somebody else at the same server has this address now',
    accounts: [managed(), direct({ username: 'boris' })],
    listed: undefined,
  },
  {
    who: 'its address has moved to another server',
    accounts: [managed(), direct({ imap: server('new') })],
    listed: undefined,
  },
  {
    who: 'the login is changed to that of somebody else',
    accounts: [managed(), direct(), direct({ username: 'boris' })],
    listed: undefined,
  },
])('stored letters of a mailbox when $who', async ({ accounts, listed }) => {
  await storeLetter(accounts[0]);
  const { mail } = await openArchive(accounts);
  const account = accounts.at(-1) ?? direct();
  // A refused listing becomes undefined, which can't be confused with an empty page.
  const page = await mail.listMessages(account, { source: 'server' }).catch(() => undefined);
  const shown = page?.messages.map(({ subject, preview, methodEpoch }) => ({
    subject,
    preview,
    methodEpoch,
  }));
  expect(shown).toEqual(listed);
});

/** A mail server with these letters in its inbox. It records which of them were downloaded. */
function serverWith(...messages: MessageSummary[]) {
  const letters = messages.map((message) => ({ ...message, flags: [], references: [], inReplyTo: '' }));
  const downloaded: number[] = [];
  const listed = async (first: number, last: number) =>
    letters.filter(({ uid }) => uid >= first && uid <= last);
  // The UIDVALIDITY equals the one in storeLetter(), so UID 1 on this server means the letter that
  // is already stored.
  const window: ArchiveMailboxWindow = {
    ...{ uidValidity: '7', headUid: letters.length, list: listed, listFlags: listed },
    bounds: async () => ({ first: 1, last: letters.length }),
    nearestUid: async () => 0,
    async download(uid, consume) {
      // Noted before the content is handed over, so even a download that fails afterwards would be
      // counted.
      downloaded.push(uid);
      return consume(Readable.from([Buffer.from('Subject: 2')]), 10);
    },
  };
  const server: Partial<MailAccess> = {
    listFolders: async () => [{ path: 'INBOX', name: 'INBOX', specialUse: null }],
    withArchiveMailbox: async (_account, _path, operation) => operation(window),
  };
  return { server, downloaded };
}

test('after the return to a password of its own, only newer letters of a mailbox are downloaded', async () => {
  // Stored under the service connection, while the sync below runs with the password account.
  await storeLetter(managed());
  const { server, downloaded } = serverWith(testMessage(1), testMessage(2));
  const { sync } = await openArchive([managed(), direct()], server);
  sync.start();
  const present = copyMark(direct());
  // Waits for both signs of a finished sync, the new mark on the folder and the second letter in
  // the archive. Stopping after only one of them could cut the work short.
  await vi.waitUntil(async () => {
    const state = await imap.archive.getFolder('a', 'INBOX');
    return state?.mailboxId === present.mailboxId && (await imap.archive.count('a')) === 2;
  });
  await sync.stop();
  // Letter 1 was carried over. If the copy had been thrown away and made anew, this would be [1,
  // 2].
  expect(downloaded).toEqual([2]);
  expect(await imap.archive.getFolders('a')).toMatchObject([present]);
});

const gmailAccount = (more = {}) =>
  validateAccount({ id: 'a', provider: 'gmail', email: 'anna@gmail.com', ...more });
/**
 * Has no password, so its mailbox is read through the Gmail API. The password account below has
 * the same id and address but is read over IMAP.
 */
const overGmail = gmailAccount({
  oauth: { clientId: 'c' },
  cloudConnection: { id: 'c1', ownerId: 'o', status: 'disconnected', revision: 1 },
});
const overImap = gmailAccount({ password: 'пароль' });

test('the copy made through the Gmail API is deleted when the mailbox is read over IMAP', async () => {
  const mark = copyMark(overGmail);
  await gmail.archive.replaceFolders('a', [{ path: 'INBOX', name: 'Входящие', specialUse: null, ...mark }]);
  // Gives the copy a sync position, so that its removal can be observed apart from that of the
  // letters.
  await gmail.archive.setSyncCheckpoint('a', { phase: 'history' });
  await putLetter(gmail.archive, testMessage(1, { uidValidity: '9223372036854775809' }));
  const { removeAccount } = gmail.archive;
  // Makes the first deletion fail, as a busy file would. The test can then look at the state in
  // between, before the real method is put back.
  gmail.archive.removeAccount = async () => {
    throw new UserError('Файл занят.');
  };
  const { sync, mail } = await openArchive([overGmail, overImap]);
  sync.connectionChanged('a', true);
  // What is left would be compared again if the mailbox returned to the Gmail API.
  await expect.poll(() => gmail.archive.getSyncCheckpoint('a')).toBeNull();
  // The letter is still there because the deletion failed, although the sync position is already
  // gone.
  expect(await gmail.archive.count('a')).toBe(1);
  // The remaining Gmail copy must not be shown for the IMAP account. The request goes on to the
  // server, which is away.
  await expect(mail.listMessages(overImap, { source: 'server' })).rejects.toThrow('Сервер недоступен.');

  gmail.archive.removeAccount = removeAccount;
  // With the real method back, a new start makes up for the failed deletion and removes the folder
  // list and the message files.
  sync.start();
  await expect.poll(() => gmail.archive.getFolders('a')).toBeNull();
  await expect.poll(() => gmail.messageFiles()).toEqual([]);
  await sync.stop();
});

/** Applies a profile's queued changes. */
const queueOf = (profile: ProfileInMemory, execute?: ExecuteMutation) =>
  createMailMutationQueue({
    ...profile,
    execute: execute ?? (async () => ({ ok: true })),
    ...{ describeError: String, changed() {}, folderSettled() {} },
    server: { listFolders: async () => [], listMessages: async () => ({ messages: [], next: null }) },
    requireAnswer: async () => {},
  });

/** Queues changes while no server can be reached. */
async function offlineQueue(account: MailAccount) {
  const profile = createProfileInMemory({ accounts: [account] });
  const queue = queueOf(profile);
  // A stopped queue still accepts changes but doesn't carry them out. They stay in the profile's
  // mailMutations, from where the tests take them.
  await queue.stop();
  return { profile, queue };
}

/** A UIDVALIDITY that only one folder in the world has: the time at which it was made. */
const UNIQUE = '1735372800';

// On the same server the changes survive with an ordinary UIDVALIDITY such as 7. After a move to a
// new server they survive only with UNIQUE, which shows that the folder there is the same one. The
// last case has a login that differs from the address only in upper and lower case, which still
// counts as the same mailbox.
test.each([
  { before: managed({ methodEpoch: 2 }), after: direct(), uidValidity: '7' },
  { before: managed(), after: direct({ imap: server('new') }), uidValidity: UNIQUE },
  {
    before: direct({ username: 'a17' }),
    after: direct({ username: 'a17', imap: server('new') }),
    uidValidity: UNIQUE,
  },
  {
    before: gmailAccount({ password: 'пароль', username: 'Anna@Gmail.com' }),
    after: overImap,
    uidValidity: '7',
  },
])('queued changes reach the server once after a new sign-in method of $after.email', async (change) => {
  const { before, after, uidValidity } = change;
  const done: unknown[] = [];
  const { profile: earlier, queue } = await offlineQueue(before);
  const { methodEpoch } = before.cloudConnection ?? {};
  const present = { folder: 'INBOX', uidValidity };
  // The change is queued with the epoch of the earlier account, if it has one. The expected input
  // is built from present, without it, so the epoch must be gone after the carry.
  const place = { ...present, ...(methodEpoch && { methodEpoch }) };
  const summaries = new Map([[1, testMessage(1)]]);
  const star = { ...place, uid: 1, starred: true };
  await queue.queueMessages(before, 'updateFlags', star, { summaries, changes: { starred: true } });
  const trash = { ...place, uids: [1], action: 'trash' as const };
  await queue.queueMessages(before, 'batchMessages', trash, { summaries, target: 'Корзина' });

  const { mailMutations = [] } = await earlier.load();
  // Only the queued changes move into this new profile. What the first queue holds in memory is
  // left behind, as after a restart.
  const profile = await profileAfter([before, after], { mailMutations });
  const carried = queueOf(profile, async (account, { operation, input }) => {
    // Checks the carried input against the account that it is now applied to, so a leftover epoch
    // from the earlier method would show up.
    requireCurrentMethodRef(account, input as { methodEpoch?: number });
    done.push([operation, input]);
    return { ok: true };
  });
  carried.wake();
  // Both changes must arrive before the queue is stopped. The exact list below then also proves
  // their order and that neither was applied twice by then.
  await vi.waitUntil(() => done.length === 2);
  await carried.stop();
  expect(done).toEqual([
    ['updateFlags', { ...present, uid: 1, starred: true }],
    ['batchMessages', { ...present, uids: [1], action: 'trash' }],
  ]);
});

// Each case breaks one condition. In the first the UIDVALIDITY is unique but the login differs,
// and in the second the login fits but 7 could belong to any folder.
test.each([
  {
    reason: 'the login is that of somebody else',
    before: managed(),
    after: direct({ imap: server('new'), username: 'boris' }),
    uidValidity: UNIQUE,
  },
  {
    reason: 'the same number may mean another letter on the new server',
    before: managed(),
    after: direct({ imap: server('new') }),
    uidValidity: '7',
  },
])('a queued change is reported as lost when $reason', async ({ before, after, uidValidity }) => {
  const { profile: earlier, queue } = await offlineQueue(before);
  const trash = { folder: 'INBOX', uidValidity, uids: [1, 2], action: 'trash' as const };
  const summaries = new Map([1, 2].map((uid) => [uid, testMessage(uid)]));
  await queue.queueMessages(before, 'batchMessages', trash, { summaries, target: 'Корзина' });
  const { mailMutations = [] } = await earlier.load();
  const profile = await (await profileAfter([before, after], { mailMutations })).load();
  expect(jobsOf(profile, after)).toEqual([]);
  // The failure counts changes, not letters: one move to the trash with two UIDs gives 1.
  expect(profile.mailMutationFailure).toMatchObject({ accountId: 'a', count: 1 });
});

test('a queued folder deletion is not applied to a new server, where the folder may have other letters', async () => {
  const [before, after] = [managed(), direct({ imap: server('new') })];
  const { profile: earlier, queue } = await offlineQueue(before);
  // Tells the queue about the folder that is to be deleted, since no server lists it here.
  queue.rememberFolders(before, [{ path: 'Work', name: 'Work', specialUse: null }]);
  await queue.queueFolder(before, 'createMailFolder', { name: 'New' });
  await queue.queueFolder(before, 'deleteMailFolder', { path: 'Work' });
  const { mailMutations = [] } = await earlier.load();
  const profile = await (await profileAfter([before, after], { mailMutations })).load();
  // Creating a folder depends on nothing that exists on the old server, so that change is kept.
  // The deletion is dropped and reported as the one lost change.
  expect(jobsOf(profile, after)).toMatchObject([{ operation: 'createMailFolder' }]);
  expect(profile.mailMutationFailure).toMatchObject({ accountId: 'a', count: 1 });
});
