import { cp, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import { statusWith, wholeCopy } from '../../../tests/archive/archive-status.ts';
import { openTestArchive, putLetter } from '../../../tests/archive/test-archive.ts';
import { openGmail } from '../../../tests/google-services/gmail-computer.ts';
import { fillWithHomeMail, plainLetter } from '../../../tests/google-services/gmail-sample-mail.ts';
import { temporaryFolder } from '../../../tests/owned-process.ts';
import { onlyFor, type Play, refused } from '../../../tests/stand-ins/plays.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { overImap } from '../../accounts/mailbox-identity.ts';
import { createFormerImapCopy } from '../former-imap-copy.ts';
import { copyMark } from '../store/copy-mark.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import { createGmailArchiveSync } from './gmail-archive-sync.ts';

const GIB = 1024 ** 3;
const running: AsyncDisposable[] = [];
afterEach(async () => {
  vi.useRealTimers();
  for (const one of running.splice(0).reverse()) await one[Symbol.asyncDispose]();
});

type Computer = Awaited<ReturnType<typeof openComputer>>;

/** A connected Gmail mailbox and an empty archive for it. */
async function openComputer(options: { indexFile?: string } = {}) {
  const gmail = openGmail({ unitsPerMinute: Number.POSITIVE_INFINITY, ...options });
  const free = { bytes: 100 * GIB };
  const stored = await openTestArchive({
    orderByDate: true,
    measureSpace: async () => ({ bavail: free.bytes, bsize: 1 }),
  });
  running.push(stored, { [Symbol.asyncDispose]: gmail.close });
  const accounts: MailAccount[] = [gmail.account];
  return {
    ...gmail,
    ...{ stored, free, accounts },
    start(archive = stored.archive, formerCopy?: ReturnType<typeof createFormerImapCopy>) {
      const sync = createGmailArchiveSync({
        archive,
        mail: gmail.archiveSource,
        loadAccounts: async () => accounts,
        describeError: (error) => (error as Error).message,
        unitsPerMinute: Number.POSITIVE_INFINITY,
        ...(formerCopy && { formerCopy }),
      });
      running.push({ [Symbol.asyncDispose]: () => sync.stop() });
      sync.start();
      return sync;
    },
  };
}

/** Returns the stored ids of each folder in alphabetical order, without empty folders. */
async function storedIds(archive: MailArchive, { id }: MailAccount): Promise<Record<string, string[]>> {
  const folders: Record<string, string[]> = {};
  for (const { path } of (await archive.getFolders(id)) ?? []) {
    const state = await archive.getFolder(id, path);
    const ids: string[] = [];
    let last: { uid: number; date: string } | undefined;
    for (;;) {
      const place = { beforeUid: last?.uid, beforeDate: last?.date, limit: 100 };
      const { messages } = await archive.listPage(id, path, state?.uidValidity, place);
      last = messages.at(-1);
      if (!last) break;
      ids.push(...messages.map(({ emailId = '' }) => emailId));
    }
    if (ids.length > 0) folders[path] = ids.toSorted();
  }
  return folders;
}

/** Returns the ids that Gmail lists in each folder. */
async function listedIds({ archiveSource, account }: Computer): Promise<Record<string, string[]>> {
  const folders: Record<string, string[]> = {};
  for (const folder of (await archiveSource.archiveCatalog(account)).labels) {
    const ids: string[] = [];
    let pageToken: string | null = null;
    do {
      const page = await archiveSource.archivePage(account, { folder, pageToken, limit: 100 });
      ids.push(...page.messages.map(({ emailId = '' }) => emailId));
      pageToken = page.nextPageToken;
    } while (pageToken);
    if (ids.length > 0) folders[folder.path] = ids.toSorted();
  }
  return folders;
}

const downloads = ({ google }: Computer) =>
  google.requests.filter(({ path }) => path.includes('format=raw')).length;

async function expectSame(computer: Computer): Promise<void> {
  await vi.waitFor(async () =>
    expect(await storedIds(computer.stored.archive, computer.account)).toEqual(await listedIds(computer)),
  );
}

const letters = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ subject: `Письмо ${index}` }));

test('after a crash the first download continues, loads every letter once and includes later changes', async () => {
  const computer = await openComputer();
  const { mailbox, stored, account } = computer;
  await fillWithHomeMail(mailbox);
  const work = mailbox.labels.add('Работа').id;
  const old = mailbox.fill(
    letters(60).map((letter) => ({ source: plainLetter(letter), labelIds: ['INBOX', work] })),
  );
  const total = mailbox.messages.size;
  // The program ends after storing some letters, before the checkpoint is saved.
  const dying: MailArchive = {
    ...stored.archive,
    async setSyncCheckpoint(...note) {
      if ((await stored.archive.count(account.id)) >= 20) throw new Error('The program has ended');
      return stored.archive.setSyncCheckpoint(...note);
    },
  };
  const first = computer.start(dying);
  await statusWith(first, ({ error }) => error !== undefined);
  await first.stop();
  const [read, trashed, deleted] = old.toReversed();
  if (!read || !trashed || !deleted) throw new Error('The letters are there');
  mailbox.changeLabels(read, ['STARRED'], [work]);
  mailbox.changeLabels(trashed, ['TRASH']);
  mailbox.deleteForever(deleted.id);
  mailbox.receive({ source: plainLetter({ subject: 'Новое' }) });
  await stored.reopen();

  const second = computer.start();
  await wholeCopy(second);
  // All earlier letters and the new one.
  expect(downloads(computer)).toBe(total + 1);
  await expectSame(computer);
  const { messages } = await stored.archive.listPage(
    account.id,
    'INBOX',
    (await stored.archive.getFolder(account.id, 'INBOX'))?.uidValidity,
    { limit: 100 },
  );
  expect(messages.find(({ emailId }) => emailId === read.id)).toMatchObject({ starred: true });
  for (const summary of messages.slice(0, 5)) {
    const copy = await stored.archive.openRaw(summary);
    const source = Buffer.from(mailbox.message(summary.emailId ?? '').source);
    expect(copy && (await buffer(copy)).equals(source)).toBe(true);
  }
});

test('the download starts again if all letters get new UIDs meanwhile', async () => {
  const computer = await openComputer();
  const { mailbox, stored, account } = computer;
  mailbox.fill(letters(40).map((letter) => ({ source: plainLetter(letter) })));
  const sync = computer.start();
  await vi.waitUntil(async () => (await stored.archive.count(account.id)) > 5, { interval: 5 });
  // The index is in memory, so after reopening it is empty.
  await computer.close();
  await wholeCopy(sync);
  await expectSame(computer);
});

test.each(['INBOX', 'Работа'])(
  'letters in "%s" are not mixed up after an older index of UIDs is restored',
  async (path) => {
    const folder = temporaryFolder('index');
    onTestFinished(folder.remove);
    const [now, backup] = ['now', 'backup'].map((name) => join(folder.path, name)) as [string, string];
    const computer = await openComputer({ indexFile: join(now, 'index.sqlite') });
    const { google, mailbox, mail, stored, account } = computer;
    mailbox.receive({ source: plainLetter() });
    const labelIds = [path === 'INBOX' ? path : mailbox.labels.add(path).id];
    /** One run of the program, in which a new letter arrives. */
    const run = async () => {
      mailbox.receive({ source: plainLetter(), labelIds });
      const sync = computer.start();
      await wholeCopy(sync);
      await expectSame(computer);
      await sync.stop();
      await computer.close();
    };
    await run();
    await cp(now, backup, { recursive: true });
    await run();
    await run();
    await rm(now, { recursive: true });
    await cp(backup, now, { recursive: true });

    // The newest letter gets the UID that another letter has in the copy.
    const [, deleted] = mailbox.newestFirst();
    mailbox.deleteForever(deleted?.id ?? '');
    const { messages } = await mail.listMessages(account, { folder: path });
    const restore = google.always('GET /messages/{id}', refused(500));
    const sync = computer.start();
    await statusWith(sync, ({ error }) => error !== undefined);
    restore();
    sync.wake();
    const copies = () =>
      Promise.all(messages.map(async (summary) => (await stored.archive.get(summary))?.emailId));
    await expect.poll(copies).toEqual(messages.map(({ emailId }) => emailId));
    await wholeCopy(sync);
    for (const summary of messages) {
      const copy = await stored.archive.openRaw(summary);
      expect(copy && (await buffer(copy)).toString()).toBe(mailbox.message(summary.emailId ?? '').source);
    }
  },
);

test("changes are read from Gmail's history; after a lost history or renamed labels nothing is downloaded again", async () => {
  const computer = await openComputer();
  const { mailbox, account } = computer;
  const label = mailbox.labels.add('Проекты');
  mailbox.fill(letters(14).map((letter) => ({ source: plainLetter(letter), labelIds: ['INBOX'] })));
  mailbox.fill(letters(14).map((letter) => ({ source: plainLetter(letter), labelIds: [label.id] })));
  const sync = computer.start();
  await wholeCopy(sync);
  await expectSame(computer);

  const [one, other] = mailbox.newestFirst();
  if (!one || !other) throw new Error('The letters are there');
  mailbox.changeLabels(one, ['INBOX'], [label.id]);
  mailbox.deleteForever(other.id);
  sync.wake(account.id);
  await expectSame(computer);
  expect(downloads(computer)).toBe(28);

  mailbox.changeLabels(one, ['TRASH']);
  mailbox.history.expire();
  sync.wake(account.id);
  await expectSame(computer);
  expect(downloads(computer)).toBe(28);

  mailbox.labels.rename(label.id, 'Дела');
  sync.invalidateFolderCatalog(account.id);
  await expectSame(computer);
  await wholeCopy(sync);
  expect(downloads(computer)).toBe(28);
});

test('a letter that arrives while the history is read is stored, even if no page contains it', async () => {
  const computer = await openComputer();
  const { google, mailbox, account } = computer;
  const letter = mailbox.receive({ source: plainLetter() });
  const sync = computer.start();
  await wholeCopy(sync);
  for (let count = 0; count < 15; count += 1) {
    mailbox.changeLabels(letter, ['STARRED']);
    mailbox.changeLabels(letter, [], ['STARRED']);
  }
  const { promise: passedBy, resolve } = Promise.withResolvers<void>();
  const passBy: Play = async (answer) => {
    mailbox.receive({ source: plainLetter({ subject: 'Новое' }) });
    const reply = (await (await answer()).json()) as { history: unknown[] };
    restore();
    resolve();
    return Response.json({ ...reply, history: reply.history.slice(0, -1) });
  };
  const restore = google.always('GET /history', onlyFor(['pageToken'], passBy));
  sync.wake(account.id);
  await passedBy;
  sync.wake(account.id);
  await statusWith(sync, ({ downloaded }) => downloaded === 2);
});

test("a letter that Gmail can't return and one that is too large don't prevent others from being stored", async () => {
  const computer = await openComputer();
  const { google, mailbox, stored, account } = computer;
  const [broken, large] = mailbox.fill([
    { source: plainLetter() },
    { source: plainLetter({ text: 'x'.repeat(31 * 1024 * 1024) }) },
    ...letters(8).map((letter) => ({ source: plainLetter(letter) })),
  ]);
  if (!broken || !large) throw new Error('The letters are there');
  const restore = google.always('GET /messages/{id}', onlyFor([broken.id, 'format=raw'], refused(400)));
  const sync = computer.start();
  const incomplete = await statusWith(
    sync,
    ({ folders, completedFolders, error }) => error !== undefined && completedFolders === folders - 1,
  );
  expect(incomplete.accounts).toMatchObject([
    {
      error: 'Не удалось полностью загрузить некоторые письма. Повторите синхронизацию архива.',
      downloaded: 8,
    },
  ]);
  mailbox.receive({ source: plainLetter({ subject: 'Новое' }) });
  sync.wake(account.id);
  await statusWith(sync, ({ downloaded }) => downloaded === 9);

  restore();
  sync.wake(undefined, undefined, { retryFailures: true });
  await statusWith(sync, ({ downloaded }) => downloaded === 10);
  const [problem] = (await stored.archive.getFolder(account.id, 'INBOX'))?.failed ?? [];
  expect(problem).toEqual({ uid: expect.any(Number), retryAt: 0 });
  const [{ error } = {}] = (await sync.status()).accounts;
  expect(error).toBe('Некоторые письма Gmail превышают лимит локального архива.');
});

test('a disconnected mailbox keeps its copy and continues it when connected again', async () => {
  const computer = await openComputer();
  const { mailbox, accounts, account } = computer;
  const connection = account.cloudConnection;
  if (!connection) throw new Error('The mailbox is connected');
  mailbox.fill(letters(8).map((letter) => ({ source: plainLetter(letter) })));
  const sync = computer.start();
  await wholeCopy(sync);
  const before = downloads(computer);

  accounts[0] = { ...account, cloudConnection: { ...connection, status: 'disconnected' } };
  sync.wake(account.id, undefined, { invalidate: true });
  mailbox.receive({ source: plainLetter({ subject: 'Новое' }) });
  expect((await sync.status()).accounts).toMatchObject([{ downloaded: 8 }]);
  accounts[0] = { ...account, cloudConnection: { ...connection, revision: 2 } };
  sync.wake(account.id, undefined, { invalidate: true });
  await statusWith(sync, ({ downloaded }) => downloaded === 9);
  expect(downloads(computer)).toBe(before + 1);

  await sync.removeAccount(account.id);
  expect(await computer.stored.archive.count(account.id)).toBe(0);
});

test("the download stops on a full disk, during a pause and at Gmail's limit, and continues afterwards", async () => {
  const computer = await openComputer();
  const { google, mailbox, free } = computer;
  mailbox.fill(letters(8).map((letter) => ({ source: plainLetter(letter) })));
  free.bytes = 0;
  const sync = computer.start();
  await vi.waitUntil(async () => (await sync.status()).diskLow);
  expect(google.requests).toEqual([]);
  sync.pauseChanged(true);
  free.bytes = 100 * GIB;
  expect(await sync.status()).toMatchObject({ paused: true, running: false });
  expect(google.requests).toEqual([]);

  const restore = google.always('GET /messages', refused(429, {}, { 'Retry-After': '600' }));
  sync.pauseChanged(false);
  await statusWith(sync, ({ error }) => error?.includes('ограничил') === true);
  const asked = google.requests.length;
  restore();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(google.requests.length).toBe(asked);
  sync.wake();
  await wholeCopy(sync);
  const [{ error } = {}] = (await sync.status()).accounts;
  expect(error).toBeUndefined();
});

test("letters stored over IMAP are reused when the mailbox is read through Gmail's API, and the old copy is deleted", async () => {
  const computer = await openComputer();
  const { mailbox, account } = computer;
  const texts = letters(8).map(({ subject }, index) =>
    plainLetter({ subject, more: [`Message-ID: <${index}@velmora.test>`] }),
  );
  const all = mailbox.fill(texts.map((source) => ({ source, labelIds: ['INBOX'] })));
  const former = await openTestArchive();
  running.push(former);
  const { id: accountId } = account;
  const direct = { ...overImap(account), username: 'Anna@Gmail.com' } as MailAccount;
  const mark = copyMark(direct);
  await former.archive.replaceFolders(accountId, [
    { path: 'INBOX', name: 'INBOX', specialUse: null, ...mark },
  ]);
  const state = { ...mark, uidValidity: '7', backfillTo: 0, ready: true, failed: [] };
  await former.archive.setFolder(accountId, 'INBOX', state);
  for (const [index, { id }] of all.slice(0, 5).entries()) {
    const emailId = BigInt(`0x${id}`).toString();
    const messageId = `<${index}@velmora.test>`;
    await putLetter(former.archive, testMessage(index + 1, { accountId, emailId, messageId }), texts[index]);
  }
  const scopes = [{ path: 'INBOX', uidValidity: '7' }];
  await vi.waitUntil(
    async () => !(await former.archive.findLinked(accountId, ['<0@velmora.test>'], scopes)).partial,
  );

  const copy = createFormerImapCopy({
    imapArchive: former.archive,
    gmailArchive: computer.stored.archive,
    gmail: computer.archiveSource,
  });
  const sync = computer.start(undefined, copy);
  await wholeCopy(sync);
  expect(downloads(computer)).toBe(3);
  // A reminder still has the letter's former place.
  const place = await copy.findPresentPlace(account, {
    accountId,
    folder: 'INBOX',
    uidValidity: '7',
    uid: 1,
  });
  expect(place).toMatchObject({ folder: 'INBOX', emailId: all[0]?.id });
  await vi.waitUntil(async () => {
    sync.wake();
    return (await former.archive.getFolders(accountId)) === null;
  });
  await expectSame(computer);
});
