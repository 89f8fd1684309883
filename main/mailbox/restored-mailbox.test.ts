/*
 * Checks that a letter is never confused with another one that got its UID after a server was
 * restored from a backup. A real Dovecot server is backed up with two letters, gets three more,
 * and is copied completely by the program. Then it goes back to the backup and receives new
 * letters, while the page still holds the old references. Using these must fail as stale, and the
 * local copy must come to match the server.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { wholeCopy } from '../../tests/archive/archive-status.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testAccount } from '../../tests/test-account.ts';
import { groupSelection } from '../archive/backup/mail-backup-selection.ts';
import { createLocalArchive } from '../archive/local-archive.ts';
import type { GmailArchiveSource } from '../gmail/archive-source.ts';
import { createMailService } from '../mail/mail-service.ts';
import { createLocalMailReminders } from '../reminders/local-mail-reminders.ts';

const STALE = 'Папка обновилась на сервере. Обновите список писем.';
const user = { email: 'anna@velmora.test', password: 'secret' };
const folder = 'INBOX';
/** A letter whose file contains its name. */
const letter = (name: string, header = `Message-ID: <${name}@x>`) => ({
  source: [
    `Subject: ${name}\r\n${header}\r\nContent-Type: multipart/mixed; boundary=b\r\n`,
    `--b\r\n\r\nТекст: ${name}\r\n`,
    `--b\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\n${name}\r\n--b--\r\n`,
  ].join('\r\n'),
});
/** Some programs send letters without a Message-ID. */
const nameless = (name: string, day: number) => letter(name, `Date: Mon, ${day} Jun 2026 10:00:00 +0000`);

let server: Dovecot;
beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  await server.addMessages(user.email, folder, [letter('a'), letter('b')]);
  // Dovecot assigns UIDs when the folder is first listed.
  await createMailService().listMessages(testAccount(user, server), { folder });
  // The backup must follow the listing, so that it contains the UIDs of the first two letters.
  await server.backUp(user.email);
});
afterAll(() => server.close());
beforeEach(async () => {
  await server.restore(user.email);
  // These letters come after the backup, so the next restore loses them. The second one has no
  // Message-ID and can be told apart only by its other contents.
  await server.addMessages(user.email, folder, [letter('lost 1'), nameless('lost 2', 1), letter('lost 3')]);
});

/** Starts the program with a complete copy of the mailbox. */
async function startProgram() {
  const account = testAccount(user, server);
  const store = createProfileInMemory({ accounts: [account] });
  const mail = createMailService();
  const imap = await openTestArchive();
  const gmail = await openTestArchive();
  const localArchive = createLocalArchive({
    ...store,
    current: () => undefined,
    archive: imap.archive,
    gmailArchive: gmail.archive,
    gmail: {} as GmailArchiveSource,
    remoteMail: mail,
    archiveChanged() {},
  });
  localArchive.sync.start();
  // The test needs all letters in the local copy before the server loses some of them.
  await wholeCopy(localArchive.sync);
  const page = openMailPage(store, mail, { localArchive });
  const stored = async () => {
    // `cacheOnly` lists the local copy, so this shows what the program has stored rather than what
    // the server has.
    const query = { accountId: account.id, folder, cursor: {}, cacheOnly: true };
    const { messages } = await page.listMessages(query);
    return messages.toSorted((one, other) => other.uid - one.uid);
  };
  const { operations: reminders } = createLocalMailReminders({
    ...store,
    resolve: mail.resolveMailReminder,
    markUnread: async () => ({ ok: true }),
    findPresentPlace: async () => undefined,
  });
  return {
    page,
    account,
    mail: localArchive.mail,
    reminders,
    stored,
    sync: localArchive.sync,
    onServer: async () =>
      (await mail.listMessages(account, { folder })).messages.map(({ subject }) => subject),
    async [Symbol.asyncDispose]() {
      // The queue and the archive stop before the storage below them is removed, as they may still
      // be using it.
      await page.queue.stop();
      await localArchive.stop();
      for (const archive of [imap, gmail]) await archive[Symbol.asyncDispose]();
    },
  };
}
const refOf = (summary: MessageSummary) => ({
  accountId: summary.accountId,
  ...messagePlace(summary),
  summary,
  letter: summary,
});
const subjects = (messages: readonly MessageSummary[]) => messages.map(({ subject }) => subject);

// The cases differ in how many of the three lost UIDs are given out again: two new letters leave
// one unused, three take them all, and four also need a new number.
test.each([
  { what: 'fewer letters than it has lost', names: ['new 1', 'new 2'] },
  { what: 'as many letters as it has lost', names: ['new 1', 'new 2', 'new 3'] },
  { what: 'more letters than it has lost', names: ['new 1', 'new 2', 'new 3', 'new 4'] },
])('after a server was restored from a backup and got $what, all of them are shown', async ({ names }) => {
  await using program = await startProgram();
  const { page, stored, onServer } = program;
  const listed = await stored();
  expect(subjects(listed)).toEqual(['lost 3', 'lost 2', 'lost 1', 'b', 'a']);
  // The list starts with the newest, so `binned` is 'lost 3', and 'lost 2' and 'lost 1' remain for
  // the stale requests.
  const [binned, ...lost] = listed.slice(0, 3);
  // Lists show this change for two minutes, but not on the letter that gets the number.
  if (binned) await page.batchMessages([{ ...refOf(binned), action: 'trash' }]);
  // The change has to reach the server before the restore. Otherwise it would still be waiting
  // when the UIDs get new owners.
  await expect.poll(page.status).toMatchObject({ pending: 0 });
  await server.restore(user.email);
  // The second new letter follows the same order as 'lost 2', and neither has a Message-ID. Only
  // the date, the subject and the contents differ.
  const arrived = names.map((name, index) => (index === 1 ? nameless(name, 2) : letter(name)));
  await server.addMessages(user.email, folder, arrived);
  const present = ['a', 'b', ...names].toReversed();

  for (const summary of lost) {
    await page.batchMessages([{ ...refOf(summary), action: 'trash' }]);
    // The page accepts the action, and the refusal comes later from the queue. It is dismissed
    // before the next round, so that an old error can't pass for a new one.
    await expect.poll(page.status).toMatchObject({ pending: 0, error: STALE });
    await page.dismissMailMutationError();
  }
  // Nothing is missing, so none of the refused actions has put a new letter in the trash.
  expect(await onServer()).toEqual(present);
  // The local copy catches up in the background, so its list is asked for again until it matches.
  await expect.poll(async () => subjects(await stored())).toEqual(present);

  // The page still shows its old list.
  for (const summary of lost) {
    const ref = refOf(summary);
    const { account, mail, reminders } = program;
    await expect(page.readMessage(ref)).rejects.toThrow(STALE);
    await expect(page.listThread(ref)).rejects.toThrow(STALE);
    await expect(page.getAttachmentPreview({ ...ref, index: 0 })).rejects.toThrow(STALE);
    await expect(page.saveAttachment({ ...ref, index: 0 })).rejects.toThrow(STALE);
    await expect(page.readAttachments(account, ref, [0])).rejects.toThrow(STALE);
    // Reading for a backup takes letters in groups, and this one reference forms a single group.
    const [group = []] = groupSelection([ref]);
    await expect(mail.withRawMessages(account, group, async () => {})).rejects.toThrow(STALE);
    // A due reminder does this.
    await expect(mail.updateFlags(account, { ...ref, read: false })).rejects.toThrow(STALE);
    const reminder = { syncOwner: ':local', id: randomUUID() };
    const dueAt = new Date(Date.now() + 60_000).toISOString();
    // Creating a reminder for the stale reference succeeds. The mismatch shows only when the
    // reminder is opened.
    await reminders.createMailReminder({ ...reminder, message: ref, dueAt });
    await expect(reminders.openMailReminder(reminder)).rejects.toMatchObject({
      code: 'mail_reminder_stale',
    });
  }
  for (const summary of await stored()) {
    const ref = refOf(summary);
    // The text and the attachment both contain the letter's name. If either came from the old
    // letter with the same UID, it would not match the listed subject.
    expect(await page.readMessage(ref)).toMatchObject({ text: `Текст: ${summary.subject}\n` });
    const { data } = await page.getAttachmentPreview({ ...ref, index: 0 });
    expect(String(Buffer.from(data, 'base64'))).toBe(summary.subject);
  }
});
