import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type MessageSummary, messagePlace } from '../../shared/mail/message.ts';
import { wholeCopy } from '../../tests/archive/archive-status.ts';
import { openTestArchive } from '../../tests/archive/test-archive.ts';
import { openMailPage } from '../../tests/mail-page.ts';
import { type Dovecot, startDovecot } from '../../tests/mail-servers/dovecot.ts';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import { testAccount } from '../../tests/test-account.ts';
import { createLocalArchive } from '../archive/local-archive.ts';
import type { GmailArchiveSource } from '../gmail/archive-source.ts';
import { createMailService } from '../mail/mail-service.ts';

const STALE = 'Папка обновилась на сервере. Обновите список писем.';
const user = { email: 'anna@velmora.test', password: 'secret' };
const folder = 'INBOX';
const letter = (name: string) => ({
  source: `Subject: ${name}\r\nMessage-ID: <${name}@x>\r\n\r\nТекст: ${name}\r\n`,
});
/** Some programs send letters without a Message-ID. */
const nameless = (name: string, day: number) => ({
  source: `Subject: ${name}\r\nDate: Mon, ${day} Jun 2026 10:00:00 +0000\r\n\r\nТекст: ${name}\r\n`,
});

let server: Dovecot;
beforeAll(async () => {
  server = await startDovecot({ users: [user] });
  await server.addMessages(user.email, folder, ['a', 'b'].map(letter));
  // Dovecot assigns UIDs when the folder is first listed.
  await createMailService().listMessages(testAccount(user, server), { folder });
  await server.backUp(user.email);
});
afterAll(() => server.close());
beforeEach(async () => {
  await server.restore(user.email);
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
  await wholeCopy(localArchive.sync);
  const page = openMailPage(store, mail, { localArchive });
  const stored = async () => {
    const query = { accountId: account.id, folder, cursor: {}, cacheOnly: true };
    const { messages } = await page.listMessages(query);
    return messages.toSorted((one, other) => other.uid - one.uid);
  };
  return {
    page,
    stored,
    sync: localArchive.sync,
    onServer: async () =>
      (await mail.listMessages(account, { folder })).messages.map(({ subject }) => subject),
    async [Symbol.asyncDispose]() {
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
});
const subjects = (messages: readonly MessageSummary[]) => messages.map(({ subject }) => subject);

test.each([
  { what: 'fewer letters than it has lost', names: ['new 1', 'new 2'] },
  { what: 'as many letters as it has lost', names: ['new 1', 'new 2', 'new 3'] },
  { what: 'more letters than it has lost', names: ['new 1', 'new 2', 'new 3', 'new 4'] },
])('after a server was restored from a backup and got $what, all of them are shown', async ({ names }) => {
  await using program = await startProgram();
  const { page, stored, onServer } = program;
  const listed = await stored();
  expect(subjects(listed)).toEqual(['lost 3', 'lost 2', 'lost 1', 'b', 'a']);
  const lost = listed.slice(1, 3);
  await server.restore(user.email);
  const arrived = names.map((name, index) => (index === 1 ? nameless(name, 2) : letter(name)));
  await server.addMessages(user.email, folder, arrived);
  const present = ['a', 'b', ...names].toReversed();

  for (const summary of lost) {
    await page.batchMessages([{ ...refOf(summary), action: 'trash' }]);
    await expect.poll(page.status).toMatchObject({ pending: 0, error: STALE });
    await page.dismissMailMutationError();
  }
  expect(await onServer()).toEqual(present);
  await expect.poll(async () => subjects(await stored())).toEqual(present);

  // The page still shows its old list.
  for (const summary of lost) await expect(page.readMessage(refOf(summary))).rejects.toThrow(STALE);
  for (const summary of await stored()) {
    expect(await page.readMessage(refOf(summary))).toMatchObject({ text: `Текст: ${summary.subject}\n` });
  }
});
