import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MailFolder } from '../../../shared/mail/folder.ts';
import { UserError } from '../../../shared/user-error.ts';
import { statusWith, wholeCopy } from '../../../tests/archive/archive-status.ts';
import { openTestArchive, type TestArchive } from '../../../tests/archive/test-archive.ts';
import { type Dovecot, startDovecot } from '../../../tests/mail-servers/dovecot.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { testMessage } from '../../../tests/test-message.ts';
import type { ArchiveMailboxWindow, ArchiveSummary, MailAccess } from '../../mail/access/mail-access.ts';
import { createImapClient } from '../../mail/imap/create-imap-client.ts';
import type { ImapClient } from '../../mail/imap/imap-client.ts';
import { createMailService } from '../../mail/service/mail-service.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { Traffic } from './daily-traffic.ts';
import { createMailArchiveSync } from './mail-archive-sync.ts';

const GIB = 1024 ** 3;
const running: AsyncDisposable[] = [];
afterEach(async () => {
  vi.useRealTimers();
  for (const one of running.splice(0).reverse()) await one[Symbol.asyncDispose]();
});

type Download = Pick<Awaited<ReturnType<typeof startDownload>>, 'sync' | 'archive'>;
type Mail = Pick<MailAccess, 'listFolders' | 'withArchiveMailbox'>;

async function startDownload(mail: Mail, accounts: MailAccount[], stored?: TestArchive) {
  const freeBytes = { value: 100 * GIB };
  const measureSpace = async () => ({ bavail: freeBytes.value, bsize: 1 });
  const test = stored ?? (await openTestArchive({ measureSpace }));
  if (!stored) running.push(test);
  const sync = createMailArchiveSync({
    archive: test.archive,
    mail,
    loadAccounts: async () => accounts,
    describeError: (error) => (error as Error).message,
  });
  running.push({ [Symbol.asyncDispose]: () => sync.stop() });
  sync.start();
  return { test, archive: test.archive, sync, freeBytes };
}

/** Whether stopping the download now waits for the disk. */
async function waitsFor(disk: PromiseWithResolvers<void>, { sync, archive }: Download): Promise<boolean> {
  let isDone = false;
  const waited = sync.stop().then(() => isDone);
  // A stop that doesn't wait for the disk has finished by the time the archive answers.
  await archive.count('a');
  isDone = true;
  disk.resolve();
  return waited;
}

describe('from a real server', () => {
  const user = { email: 'anna@velmora.test', password: 'secret' };
  let server: Dovecot;
  let account: MailAccount;
  const letter = (subject: string) => ({
    source: `Subject: ${subject}\r\nMessage-ID: <${subject}@x>\r\n\r\nТекст: ${subject}\r\n`,
  });
  const letters = (name: string, count: number) =>
    Array.from({ length: count }, (_, index) => letter(`${name}-${index + 1}`));

  beforeAll(async () => {
    server = await startDovecot({ users: [user], specialFolders: {} });
    account = testAccount(user, server);
    await server.addMessages(user.email, 'INBOX', letters('inbox', 130));
    await server.addMessages(user.email, 'Проекты/Сайт', letters('site', 30));
    await server.createFolder(user.email, 'Пустая');
  });
  afterAll(() => server.close());

  test('every message is stored once even after an interruption, and the copy follows the server', async () => {
    const mail = createMailService();
    const test = await openTestArchive();
    running.push(test);
    const begun = Promise.withResolvers<void>();
    const putAll: MailArchive['putAll'] = async (...letters) => {
      await test.archive.putAll(...letters);
      begun.resolve(sync.stop());
    };
    const stopping = { ...test, archive: { ...test.archive, putAll } };
    const { sync } = await startDownload(mail, [account], stopping);
    await begun.promise;
    const storedBefore = await test.archive.count(account.id);
    expect(storedBefore).toBeGreaterThan(0);
    expect(storedBefore).toBeLessThan(160);

    const { archive, sync: second } = await startDownload(mail, [account], {
      ...test,
      archive: await test.reopen(),
    });
    await wholeCopy(second);
    const page = async (path: string) => {
      const state = await archive.getFolder(account.id, path);
      const { messages } = await archive.listPage(account.id, path, state?.uidValidity, { limit: 100 });
      return messages.map(({ subject, read, preview }) => ({ subject, read, preview }));
    };
    expect(await archive.count(account.id)).toBe(160);
    expect(await test.messageFiles()).toHaveLength(160);
    expect((await page('INBOX'))[0]).toEqual({
      subject: 'inbox-130',
      read: false,
      preview: 'Текст: inbox-130',
    });

    const inbox = await mail.listMessages(account, { folder: 'INBOX' });
    const [newest, next] = inbox.messages;
    if (!newest || !next) throw new Error('The inbox is empty');
    await mail.updateFlags(account, { ...next, read: true });
    await mail.batchMessages(account, {
      folder: 'INBOX',
      uids: [newest.uid],
      action: 'move',
      destination: 'Пустая',
    });
    await server.addMessages(user.email, 'INBOX', [letter('new')]);
    await server.renewUidValidity(user.email, 'Проекты/Сайт');
    await vi.waitFor(
      async () => {
        second.wake();
        expect((await page('INBOX')).slice(0, 2)).toEqual([
          { subject: 'new', read: false, preview: 'Текст: new' },
          { subject: 'inbox-129', read: true, preview: 'Текст: inbox-129' },
        ]);
        expect(await page('Пустая')).toMatchObject([{ subject: 'inbox-130' }]);
        expect(await page('Проекты/Сайт')).toHaveLength(30);
        expect(await archive.count(account.id)).toBe(161);
      },
      { interval: 1000 },
    );
  });

  test("a letter that the server can't read doesn't prevent others from being stored", async () => {
    const damaged = { ...letter('damaged'), damaged: true };
    await server.addMessages(user.email, 'Повреждения', [...letters('a', 30), damaged, ...letters('b', 30)]);
    const { archive, sync } = await startDownload(createMailService(), [account]);
    await vi.waitUntil(
      async () => {
        // Other messages may have been in transit when the server closed the connection, so they are retried.
        sync.wake(undefined, undefined, { retryFailures: true });
        const folder = await archive.getFolder(account.id, 'Повреждения');
        return folder?.ready && folder.failed.map(({ uid }) => uid).join() === '31';
      },
      { interval: 500 },
    );
    await statusWith(sync, ({ downloaded }) => downloaded === 221);
  });
});

/** A folder on a server with rare faults of real servers. */
class ScriptedFolder {
  messages = new Map<number, string>();
  uidValidity = '7';
  /** The error for downloading each of these messages. */
  failures = new Map<number, UserError>();
  /** Messages of which the server knows only the flags. */
  unreadable = new Set<number>();
  downloads: number[] = [];
  questions = 0;
  isListed = true;
  paths = ['INBOX'];
  /** The opened folders in order. */
  opened: string[] = [];
  sendsTogether = false;
  /** How long opening the folder takes, in milliseconds. */
  opensIn = 0;
  #isConnected = true;

  constructor(uids: number[]) {
    for (const uid of uids) this.messages.set(uid, `Subject: ${uid}\r\n\r\nText ${uid}`);
  }

  readonly mail: Mail = {
    listFolders: async (): Promise<MailFolder[]> =>
      this.isListed ? this.paths.map((path) => ({ path, name: path, specialUse: null })) : [],
    withArchiveMailbox: async (_account, path, operation) => {
      this.opened.push(path);
      await delay(this.opensIn);
      this.#isConnected = true;
      return operation(this.#window(path));
    },
  };

  #window(folder: string): ArchiveMailboxWindow {
    const uids = () => {
      if (!this.#isConnected) throw new UserError('Нет соединения.', { code: 'NoConnection' });
      return [...this.messages.keys()].sort((one, other) => one - other);
    };
    const within = (first: number, last: number) => {
      this.questions += 1;
      return uids().filter((uid) => uid >= first && uid <= last);
    };
    return {
      uidValidity: this.uidValidity,
      headUid: uids().at(-1) ?? 0,
      bounds: async () => ({ first: uids()[0] ?? 0, last: uids().at(-1) ?? 0 }),
      list: async (first, last) =>
        within(first, last).map((uid) => ({
          ...(testMessage(uid, { folder, uidValidity: this.uidValidity }) as ArchiveSummary),
          flags: [],
          size: (this.messages.get(uid) ?? '').length,
          ...(this.unreadable.has(uid) && { subject: '(Без темы)', size: 0, read: true }),
        })),
      listFlags: async (first, last) =>
        within(first, last).map((uid) => ({ uid, flags: [], read: false, starred: false })),
      nearestUid: async (first, last, older) => {
        const found = within(first, last);
        return (older ? found.at(-1) : found[0]) ?? 0;
      },
      ...(this.sendsTogether && {
        fetchSmall: async (rows) =>
          new Map(rows.map(({ uid }) => [uid, Buffer.from(this.messages.get(uid) ?? '')])),
      }),
      download: async (uid, consume) => {
        this.downloads.push(uid);
        const failure = this.failures.get(uid);
        if (failure?.code === 'ARCHIVE_FETCH_INCOMPLETE') this.#isConnected = false;
        if (failure) throw failure;
        const source = Buffer.from(this.messages.get(uid) ?? '');
        return consume(Readable.from([source]), source.length);
      },
    };
  }
}

const anna = {
  ...testAccount({ email: 'anna@velmora.test', password: 'x' }, { host: 'imap', port: 993 }),
  id: 'a',
};
const range = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index);

test.each([
  { server: 'counts its changes', without: [] },
  { server: "doesn't", without: ['CONDSTORE', 'QRESYNC'] as const },
])('flags reset by a late answer are corrected at once if the server $server', async ({ without }) => {
  const user = { email: 'anna@velmora.test', password: 'secret' };
  await using server = await startDovecot({ users: [user], without });
  await server.addMessages(user.email, 'INBOX', [{ source: 'Subject: 1\r\n\r\nТекст\r\n' }]);
  const account = testAccount(user, server);
  const mail = createMailService();
  const { sync, archive } = await startDownload(mail, [account]);
  await wholeCopy(sync);
  const { uidValidity = '' } = (await archive.getFolder(account.id, 'INBOX')) ?? {};
  const letter = { accountId: account.id, folder: 'INBOX', uid: 1, uidValidity };
  const isRead = async () => (await archive.get(letter))?.read;

  await mail.updateFlags(account, { folder: 'INBOX', uid: 1, read: true });
  sync.wake(account.id, 'INBOX');
  await expect.poll(isRead).toBe(true);
  await archive.patch(letter, { read: false });
  sync.wake(account.id, 'INBOX', { invalidate: true });
  await expect.poll(isRead).toBe(true);
});

test('a letter changed while the server is sending it costs no new sign-in, and its copy is right', async () => {
  const user = { email: 'anna@velmora.test', password: 'secret' };
  await using server = await startDovecot({ users: [user], without: ['CONDSTORE', 'QRESYNC'] });
  // So many that the flags of the oldest are compared only once an hour.
  const letters = range(1, 600).map((uid) => ({ source: `Subject: ${uid}\r\n\r\nТекст\r\n` }));
  await server.addMessages(user.email, 'INBOX', letters);
  const account = testAccount(user, server);
  let signIns = 0;
  let isChanged = false;
  const createImap: typeof createImapClient = (...settings) => {
    const client = createImapClient(...settings);
    const connect = () => {
      signIns += 1;
      return client.connect();
    };
    const fetch: ImapClient['fetch'] = async (uids, items) => {
      const rows = await client.fetch(uids, items);
      if (items.source && !isChanged && [uids].flat().includes(1)) {
        isChanged = true;
        const user = createMailService();
        await user.updateFlags(account, { folder: 'INBOX', uid: 1, read: true });
        await user.batchMessages(account, { folder: 'INBOX', uids: [2], action: 'trash' });
        sync.wake(account.id, 'INBOX', { invalidate: true });
      }
      return rows;
    };
    return Object.create(client, { connect: { value: connect }, fetch: { value: fetch } });
  };
  const { sync, archive } = await startDownload(createMailService({ createImap }), [account]);
  await wholeCopy(sync);
  const { uidValidity = '' } = (await archive.getFolder(account.id, 'INBOX')) ?? {};
  const copyOf = (uid: number) => archive.get({ accountId: account.id, folder: 'INBOX', uid, uidValidity });
  expect(await copyOf(1)).toMatchObject({ subject: '1', read: true });
  expect(await copyOf(2)).toBeNull();
  expect(signIns).toBe(1);
});

test('the newest messages come first, and a gap between UIDs costs one request', async () => {
  const folder = new ScriptedFolder([...range(1, 10), ...range(90_000, 90_010)]);
  const { sync, archive } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  expect(folder.downloads).toEqual([...range(90_000, 90_010), ...range(1, 10)].sort((a, b) => b - a));
  expect(await archive.count('a')).toBe(21);
  expect(folder.questions).toBeLessThan(12);
});

test('new mail in a folder that was emptied elsewhere costs only some requests', async () => {
  const folder = new ScriptedFolder(range(1, 40).map((number) => number * 100));
  const { sync, archive } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  folder.questions = 0;
  folder.messages = new Map([[30_000, 'Subject: new']]);
  sync.wake('a', 'INBOX');
  await expect.poll(() => archive.areStored([testMessage(30_000)])).toEqual([true]);
  await wholeCopy(sync);
  expect(folder.questions).toBeLessThan(12);
});

test('a new letter with the number of one that was moved away is stored after a server was restored', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const { sync, archive } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  await archive.applyMessageChanges([4, 5].map((uid) => testMessage(uid)));
  folder.messages.delete(5);
  folder.messages.set(4, 'Subject: new');
  sync.wake('a', 'INBOX');
  await expect.poll(() => archive.areStored([testMessage(4)])).toEqual([true]);
});

test('a renamed folder keeps its stored letters, and a deleted one is removed', async () => {
  const folder = new ScriptedFolder(range(1, 30));
  folder.paths = ['INBOX', 'Дела'];
  const { test, sync, archive } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  const list = async (...paths: string[]) => {
    folder.paths = paths;
    sync.invalidateFolderCatalog('a');
    await vi.waitUntil(async () => (await test.messageFiles()).length === 30 * paths.length);
    await vi.waitUntil(async () => (await archive.getFolder('a', paths.at(-1) ?? ''))?.backfillTo === 0);
  };
  folder.downloads = [];
  await list('INBOX', 'Проекты/Дела');
  expect(folder.downloads).toEqual([]);
  const copy = await archive.openRaw({ accountId: 'a', folder: 'Проекты/Дела', uidValidity: '7', uid: 3 });
  expect(copy && (await text(copy))).toBe('Subject: 3\r\n\r\nText 3');
  await list('INBOX');
  expect(await archive.count('a')).toBe(30);
});

test.each([0, 300])('a folder that opens in %i ms is opened only a few times', async (opensIn) => {
  const folder = new ScriptedFolder(range(1, 1200));
  folder.sendsTogether = true;
  folder.opensIn = opensIn;
  const test = await openTestArchive();
  running.push(test);
  // A busy disk would use up the time meant for the server, so nothing is written.
  const archive = { ...test.archive, putAll: async () => {} };
  const { sync } = await startDownload(folder.mail, [anna], { ...test, archive });
  await wholeCopy(sync);
  expect(folder.opened.length).toBeLessThan(4);
});

test('a message that never arrives complete stops neither other requests nor the rest of the folder', async () => {
  const folder = new ScriptedFolder(range(1, 40));
  folder.failures.set(38, new UserError('Обрыв.', { code: 'ARCHIVE_FETCH_INCOMPLETE' }));
  folder.failures.set(20, new UserError('Слишком большое.', { code: 'TOO_LARGE' }));
  folder.failures.set(10, new UserError('Удалено.', { code: 'NOT_FOUND' }));
  const { sync, archive } = await startDownload(folder.mail, [anna]);
  await statusWith(sync, ({ error }) => error !== undefined);
  sync.wake();
  const { accounts } = await statusWith(sync, ({ downloaded }) => downloaded === 37);
  expect(folder.downloads.filter((uid) => uid === 38)).toHaveLength(1);

  const hasFailed = 'Не удалось полностью загрузить некоторые письма. Повторите синхронизацию архива.';
  expect((await statusWith(sync, ({ error }) => error === hasFailed)).accounts).toMatchObject([
    { completedFolders: 0 },
  ]);
  expect(accounts[0]?.folders).toBe(1);
  folder.failures.clear();
  sync.wake(undefined, undefined, { retryFailures: true });
  await wholeCopy(sync);
  expect(await archive.count('a')).toBe(39);
});

test("a letter that doesn't arrive uses up nothing of Google's daily limit", async () => {
  const folder = new ScriptedFolder(range(1, 40));
  folder.messages.set(38, 'x'.repeat(5_000));
  folder.failures.set(38, new UserError('Слишком большое.', { code: 'TOO_LARGE' }));
  const google = { ...anna, provider: 'gmail' } as const;
  const test = await openTestArchive();
  running.push(test);
  const traffic = { [Math.floor(Date.now() / 3_600_000)]: 1_200_000_000 - 4_000 };
  await test.archive.setSyncCheckpoint('a', { traffic });
  const { sync, archive } = await startDownload(folder.mail, [google], test);
  await statusWith(sync, ({ downloaded }) => downloaded === 39);
  await sync.stop();
  const { traffic: after } = (await archive.getSyncCheckpoint('a')) as { traffic: Traffic };
  const arrived = [...folder.messages].reduce((sum, [uid, { length }]) => sum + (uid === 38 ? 0 : length), 0);
  expect(Object.values(after).reduce((sum, bytes) => sum + bytes)).toBe(1_200_000_000 - 4_000 + arrived);
});

test("a letter that can't be stored doesn't prevent others from being stored", async () => {
  const folder = new ScriptedFolder(range(1, 40));
  folder.sendsTogether = true;
  const test = await openTestArchive();
  running.push(test);
  let isBad = true;
  const putAll: MailArchive['putAll'] = async (letters, options) => {
    if (isBad && letters.some(({ summary }) => summary.uid === 38)) throw new TypeError('Unexpected letter');
    return test.archive.putAll(letters, options);
  };
  const { sync } = await startDownload(folder.mail, [anna], {
    ...test,
    archive: { ...test.archive, putAll },
  });
  await statusWith(sync, ({ downloaded }) => downloaded === 39);
  await vi.waitUntil(async () => (await test.archive.getFolder('a', 'INBOX'))?.backfillTo === 0);
  expect(await test.archive.getFolder('a', 'INBOX')).toMatchObject({ failed: [{ uid: 38, tries: 1 }] });
  isBad = false;
  sync.wake(undefined, undefined, { retryFailures: true });
  await wholeCopy(sync);
  expect(await test.archive.count('a')).toBe(40);
});

test('a failed step ends only after its other letters are stored', async () => {
  const folder = new ScriptedFolder(range(1, 40));
  folder.sendsTogether = true;
  const test = await openTestArchive();
  running.push(test);
  const second = Promise.withResolvers<void>();
  const disk = Promise.withResolvers<void>();
  const putAll: MailArchive['putAll'] = async (letters) => {
    if (letters.some(({ summary }) => summary.uid === 1)) {
      second.resolve();
      return disk.promise;
    }
    await second.promise;
    throw new UserError('Диск не отвечает.', { code: 'EIO' });
  };
  const { sync } = await startDownload(folder.mail, [anna], {
    ...test,
    archive: { ...test.archive, putAll },
  });
  await second.promise;
  expect(await waitsFor(disk, { sync, archive: test.archive })).toBe(true);
});

test('after a new UIDVALIDITY no letter is downloaded again, and the old copies are deleted', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const test = await openTestArchive();
  running.push(test);
  let failures = 1;
  const pruneEpochs: MailArchive['pruneEpochs'] = async (...place) => {
    if (folder.uidValidity === '8' && failures-- > 0) throw new UserError('Диск не отвечает.');
    return test.archive.pruneEpochs(...place);
  };
  const archive = { ...test.archive, pruneEpochs };
  const { sync } = await startDownload(folder.mail, [anna], { ...test, archive });
  await wholeCopy(sync);
  folder.uidValidity = '8';
  sync.wake();
  await statusWith(sync, ({ error }) => error === 'Диск не отвечает.');
  sync.wake();
  await statusWith(sync, ({ downloaded, completedFolders }) => downloaded === 5 && completedFolders === 1);
  expect(folder.downloads).toHaveLength(5);
});

test('damaged records of a letter, a folder and the folder list are restored from the server', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const { sync, test } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  await sync.stop();
  await test.archive.close();
  const database = new DatabaseSync(join(test.directory, 'archive.sqlite'));
  database.exec(`
    UPDATE messages SET data = zeroblob(99) WHERE position = (SELECT MIN(position) FROM messages);
    UPDATE folder_state SET data = zeroblob(99);
    UPDATE account_folders SET data = zeroblob(99);
  `);
  database.close();
  const archive = await test.reopen();
  const { sync: second } = await startDownload(folder.mail, [anna], test);
  await vi.waitFor(async () => {
    second.wake();
    const { messages } = await archive.listPage('a', 'INBOX', '7');
    expect(messages).toHaveLength(5);
  });
  await wholeCopy(second);
  expect(folder.downloads).toEqual([5, 4, 3, 2, 1, 1]);
});

test("removing an account doesn't wait for another account's server", async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const accounts: MailAccount[] = [anna];
  const answer = Promise.withResolvers<void>();
  const asked = Promise.withResolvers<void>();
  const listFolders: Mail['listFolders'] = async (account, signal) => {
    if (account.id === 'b') {
      asked.resolve();
      await answer.promise;
    }
    return folder.mail.listFolders(account, signal);
  };
  const { sync, archive } = await startDownload({ ...folder.mail, listFolders }, accounts);
  running.push({ [Symbol.asyncDispose]: async () => answer.resolve() });
  await wholeCopy(sync);
  accounts.push({ ...anna, id: 'b' });
  sync.wake();
  await asked.promise;
  await sync.removeAccount('a');
  expect(await archive.count('a')).toBe(0);
});

test('a damaged copy is downloaded again, at the latest when the server is back', async () => {
  const folder = new ScriptedFolder(range(1, 3));
  const { sync, test } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  await sync.stop();
  folder.isListed = false;
  const { sync: second, archive } = await startDownload(folder.mail, [anna], test);
  await statusWith(second, ({ error }) => error !== undefined);
  await archive.remove({ accountId: 'a', folder: 'INBOX', uid: 2, uidValidity: '7' });
  second.downloadAgain({ accountId: 'a', folder: 'INBOX', uid: 2 });
  folder.isListed = true;
  second.wake();
  await statusWith(second, ({ downloaded }) => downloaded === 3);
});

test('a stored letter that the server can no longer read keeps its subject', async () => {
  const folder = new ScriptedFolder(range(1, 3));
  const { sync, archive } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  const stored = async () => (await archive.listPage('a', 'INBOX', '7')).messages[1];
  const before = await stored();
  folder.unreadable.add(2);
  sync.downloadAgain({ accountId: 'a', folder: 'INBOX', uid: 2 });
  await vi.waitUntil(async () => (await stored())?.read);
  expect(await stored()).toEqual({ ...before, read: true, flags: [] });
});

test('without disk space the download pauses, and continues by itself', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const { sync, freeBytes } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  freeBytes.value = GIB / 4;
  folder.messages.set(6, 'Subject: 6\r\n\r\n');
  sync.wake();
  await vi.waitUntil(async () => !sync.hasFreshFolderCatalog('a') && (await sync.status()).diskLow);
  expect(await sync.status()).toMatchObject({ running: false, minFreeBytes: GIB / 2, freeBytes: GIB / 4 });
  expect(folder.downloads).toHaveLength(5);
  freeBytes.value = GIB;
  await statusWith(sync, ({ downloaded }) => downloaded === 6);
});

test('a pause keeps what is stored and downloads nothing', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const { sync } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  sync.pauseChanged(true);
  folder.messages.set(6, 'Subject: 6\r\n\r\n');
  const listFolders = vi.spyOn(folder.mail, 'listFolders');
  sync.wake();
  // Timers fire in order, so the download has had its turn after this one.
  await delay(0);
  await sync.status();
  expect(listFolders).not.toHaveBeenCalled();
  expect(await sync.status()).toMatchObject({ paused: true, running: false, accounts: [{ downloaded: 5 }] });
  sync.pauseChanged(false);
  await statusWith(sync, ({ downloaded }) => downloaded === 6);
});

test('an empty folder list deletes nothing, and a server that fails is not asked for every folder', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const { sync, archive } = await startDownload(folder.mail, [anna]);
  await wholeCopy(sync);
  const { length: sessions } = folder.opened;
  folder.isListed = false;
  sync.wake();
  const { accounts } = await statusWith(sync, ({ error }) => error !== undefined);
  expect(accounts).toMatchObject([{ error: 'Почтовый сервер не прислал список папок.', downloaded: 5 }]);
  expect(await archive.count('a')).toBe(5);
  expect(folder.opened).toHaveLength(sessions);
});

test('an account changed to another mailbox starts again; the copy of an earlier sign-in method is kept', async () => {
  const folder = new ScriptedFolder(range(1, 5));
  const accounts: MailAccount[] = [anna];
  const { sync, archive } = await startDownload(folder.mail, accounts);
  await wholeCopy(sync);
  folder.messages = new Map([[1, 'Subject: other\r\n\r\n']]);
  accounts[0] = { ...anna, username: 'boris' };
  sync.connectionChanged('a');
  await statusWith(sync, ({ downloaded, completedFolders }) => downloaded === 1 && completedFolders === 1);

  const { password: _password, ...rest } = anna;
  const connection = { id: 'c', ownerId: 'o', status: 'connected', revision: 1, methodEpoch: 2 } as const;
  accounts[0] = {
    ...rest,
    username: 'boris',
    provider: 'outlook',
    oauth: { clientId: 'x' },
    cloudConnection: connection,
  };
  folder.messages.clear();
  sync.connectionChanged('a');
  const status = await statusWith(sync, ({ error }) => error !== undefined);
  expect(status.accounts[0]?.error).toContain('Прежняя офлайн-копия сохранена');
  await sync.stop();
  expect(await archive.count('a')).toBe(1);
});

describe('while the inbox is still being stored', () => {
  /** Delays storing the inbox's messages until `disk` settles. */
  async function startSlowly() {
    const folder = new ScriptedFolder(range(1, 20));
    folder.paths = ['INBOX', 'Проекты'];
    folder.sendsTogether = true;
    const test = await openTestArchive();
    running.push(test);
    const disk = Promise.withResolvers<void>();
    const begun = Promise.withResolvers<void>();
    const putAll: MailArchive['putAll'] = async (letters, options) => {
      begun.resolve();
      if (letters[0]?.summary.folder === 'INBOX') await disk.promise;
      return test.archive.putAll(letters, options);
    };
    const slow = { ...test, archive: { ...test.archive, putAll } };
    const { sync } = await startDownload(folder.mail, [anna], slow);
    running.push({ [Symbol.asyncDispose]: async () => disk.resolve() });
    await begun.promise;
    return { folder, disk, sync, test };
  }

  test('stopping waits for it and leaves it to the next start', async () => {
    const { folder, disk, sync, test } = await startSlowly();
    expect(await waitsFor(disk, { sync, archive: test.archive })).toBe(true);
    expect(await test.archive.getFolder('a', 'INBOX')).toMatchObject({ ready: false, backfillTo: 20 });

    const { sync: second } = await startDownload(folder.mail, [anna], test);
    await wholeCopy(second);
    expect(await test.archive.count('a')).toBe(40);
    expect(await test.messageFiles()).toHaveLength(40);
  });

  test('removing the account deletes all of it', async () => {
    const { disk, sync, test } = await startSlowly();
    const removing = sync.removeAccount('a');
    disk.resolve();
    await removing;
    expect(await test.archive.count('a')).toBe(0);
    expect(await test.messageFiles()).toEqual([]);
    expect(await test.archive.getFolder('a', 'INBOX')).toBeNull();
  });

  test("its failure is reported and doesn't affect the other folder", async () => {
    const { disk, sync, test } = await startSlowly();
    disk.reject(new UserError('Диск не отвечает.'));
    await statusWith(sync, ({ error, completedFolders }) => error !== undefined && completedFolders === 1);
    expect((await sync.status()).accounts).toMatchObject([{ error: 'Диск не отвечает.', downloaded: 20 }]);
    expect(await test.archive.getFolder('a', 'INBOX')).toMatchObject({ backfillTo: 20 });
  });

  test('a full disk pauses the download', async () => {
    const { disk, sync } = await startSlowly();
    disk.reject(new UserError('Нет места.', { code: 'ENOSPC' }));
    await expect.poll(() => sync.status()).toMatchObject({ diskLow: true, running: false });
  });
});
