import { readFile, writeFile } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import { UserError } from '../../../shared/user-error.ts';
import { openTestArchive, putLetter, type TestArchive } from '../../../tests/archive/test-archive.ts';
import { startScriptedImap } from '../../../tests/mail-servers/scripted-imap.ts';
import { testAccount } from '../../../tests/test-account.ts';
import { testMessage } from '../../../tests/test-message.ts';
import { mailboxIdentity } from '../../accounts/mailbox-identity.ts';
import type { FolderJob } from '../../changes/mail-mutation.ts';
import type { BatchInput, MailAccess, MailSearch, MessagePage } from '../../mail/access/mail-access.ts';
import { ImapFailure } from '../../mail/imap/imap-failure.ts';
import { createMailService } from '../../mail/service/mail-service.ts';
import type { ArchiveFolderState } from '../store/archive-folder-state.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';
import { createMailArchiveView, type MailArchiveView } from './mail-archive-view.ts';

const account: MailAccount = {
  ...testAccount({ email: 'anna@velmora.test', password: 'x' }, { host: 'imap.velmora.test', port: 993 }),
  id: 'a',
};
const signal = new AbortController().signal;
const listing = { folder: 'INBOX', source: 'server' } as const;
const WITH_FILE = [
  'Subject: План',
  'Content-Type: multipart/mixed; boundary=b',
  '',
  '--b',
  'Content-Type: text/plain; charset=utf-8',
  '',
  'Встречаемся у северного входа.',
  '--b',
  'Content-Type: text/plain; name=план.txt',
  'Content-Disposition: attachment; filename=plan.txt',
  '',
  'Зал 3',
  '--b--',
  '',
].join('\r\n');

let stored: TestArchive;
/** The server's answers. Without one, the server is unreachable. */
let server: Partial<MailAccess>;
let sync: MailArchiveWorker;
let view: MailArchiveView;
let isFresh: boolean;
let isPaused: boolean;

beforeEach(async () => {
  stored = await openTestArchive();
  server = {};
  isFresh = true;
  isPaused = false;
  sync = {
    start: vi.fn(),
    stop: vi.fn(),
    wake: vi.fn(),
    status: vi.fn(),
    removeAccount: vi.fn(),
    pauseChanged: vi.fn(),
    invalidateFolderCatalog: vi.fn(),
    downloadAgain: vi.fn(),
    isFolderCatalogInvalidated: () => false,
    hasFreshFolderCatalog: () => isFresh,
  };
  const away = async () => {
    throw new UserError('Сервер недоступен.', { code: 'ECONNREFUSED' });
  };
  const mail = new Proxy({} as MailAccess, {
    get: (_, name: keyof MailAccess) => server[name] ?? away,
  });
  view = createMailArchiveView({
    archive: stored.archive,
    sync,
    remoteMail: mail,
    loadPaused: async () => isPaused,
    onChange() {},
  });

  const { archive } = stored;
  const mailboxId = mailboxIdentity(account);
  await archive.replaceFolders('a', [
    { path: 'INBOX', name: 'INBOX', specialUse: '\\Inbox', total: 3, unread: 2, mailboxId },
    { path: 'Архив', name: 'Архив', specialUse: '\\Archive', mailboxId },
  ]);
  await setState('INBOX');
  await setState('Архив', { uidValidity: '9' });
  const conversation = { references: ['<1@velmora.test>'] };
  await putLetter(archive, testMessage(1, { read: true }), 'Subject: 1\r\n\r\nПервое письмо');
  await putLetter(archive, testMessage(2, { hasAttachments: true }), WITH_FILE);
  await putLetter(archive, testMessage(3, { starred: true, ...conversation }));
  await putLetter(archive, testMessage(4, { folder: 'Архив', uidValidity: '9', ...conversation }));
});
afterEach(() => stored[Symbol.asyncDispose]());

async function setState(path: string, changes: Partial<ArchiveFolderState> = {}) {
  const state = {
    mailboxId: mailboxIdentity(account),
    uidValidity: '7',
    backfillTo: 0,
    ready: true,
    failed: [],
  };
  await stored.archive.setFolder('a', path, { ...state, ...changes });
}
const ref = (uid: number) => ({ accountId: 'a', folder: 'INBOX', uid, uidValidity: '7' });
const uids = (page: { messages: MessageSummary[] } | undefined) => page?.messages.map(({ uid }) => uid);

test('offline, all stored mail can be listed, read and saved', async () => {
  expect(await view.listFolders(account)).toEqual([
    { path: 'INBOX', name: 'INBOX', specialUse: '\\Inbox', total: 3, unread: 2 },
    { path: 'Архив', name: 'Архив', specialUse: '\\Archive' },
  ]);
  const page = await view.listMessages(account, listing);
  expect(uids(page)).toEqual([3, 2, 1]);
  expect(page).toMatchObject({ offline: true, cached: true, next: null });
  expect(await view.readMessage(account, { ...ref(2), markRead: false })).toMatchObject({
    text: expect.stringContaining('Встречаемся'),
    attachments: [{ filename: 'plan.txt' }],
  });
  const saved = await view.withLocalAttachment(
    account,
    { ...ref(2), index: 0 },
    async ({ filename, content }) => {
      return [filename, (await buffer(content)).toString().trim()];
    },
  );
  expect(saved).toEqual({ saved: ['plan.txt', 'Зал 3'] });
  await expect(view.readAttachment(account, { ...ref(2), index: 5 })).rejects.toThrow('Вложение не найдено');
});

test("while the download is paused, folders show the server's counts unless the server is slow", async () => {
  const counts = async () => (await view.listFolders(account)).map(({ total }) => total);
  const listFolders = async () => [
    { path: 'INBOX', name: 'INBOX', specialUse: '\\Inbox', total: 5, unread: 2 },
  ];
  server = { listFolders };
  expect(await counts()).toEqual([3, undefined]);
  isPaused = true;
  expect(await counts()).toEqual([5]);
  server = { listFolders: () => new Promise(() => {}) };
  expect(await counts()).toEqual([3, undefined]);
  server = {};
  expect(await counts()).toEqual([3, undefined]);
});

test("right after a folder change, stored mail is still shown if the server can't be reached", async () => {
  sync.isFolderCatalogInvalidated = () => true;
  expect(uids(await view.listMessages(account, listing))).toEqual([3, 2, 1]);
  expect(await view.listFolders(account)).toHaveLength(2);
  const folders = [{ path: 'Новая', name: 'Новая', specialUse: null }];
  server = { listFolders: async () => folders };
  expect(await view.listFolders(account)).toEqual(folders);
});

test('if the answer to a rename comes late, the copy that already has the new name is used', async () => {
  const folderChange = {
    previousPath: 'Прежний',
    path: 'Архив',
    delimiter: '/',
    renamedPaths: [['Прежний', 'Архив']],
  };
  sync.changesSinceCatalog = () => [{ folderChange } as FolderJob];
  const renamed = { folder: 'Архив', exactFolder: true, source: 'server' } as const;
  expect(uids(await view.listMessages(account, renamed))).toEqual([4]);
  expect((await view.listFolders(account)).map(({ path }) => path)).toEqual(['INBOX', 'Архив']);
});

test("a search of all folders isn't cancelled by an earlier one that is still running", async () => {
  const { archive } = stored;
  const search = async (query: string) => {
    const options = { source: 'stored', search: { query }, positions: new Map() } as const;
    const { pages = [] } = (await view.listAcrossFolders(account, options)) ?? {};
    return pages.map(({ page }) => uids(page));
  };
  const next = Promise.withResolvers<void>();
  const last = Promise.withResolvers<void>();
  const { searchTexts, listPage } = archive;
  vi.spyOn(archive, 'searchTexts').mockImplementationOnce(async (...asked) => {
    await next.promise;
    return searchTexts(...asked);
  });
  const before = search('северного');
  await vi.waitFor(() => expect(archive.searchTexts).toHaveBeenCalled());
  vi.spyOn(archive, 'listPage')
    .mockImplementationOnce(async (...asked) => {
      next.resolve();
      await last.promise;
      return listPage(...asked);
    })
    .mockImplementationOnce((...asked) => {
      last.resolve();
      return listPage(...asked);
    });
  expect(await search('северного входа')).toEqual([[2], []]);
  await before;
});

test('a refused password is reported together with the stored mail', async () => {
  const refusal = new ImapFailure('Почтовый сервер отклонил вход.', { refusal: 'sign-in' });
  server.listMessages = () => Promise.reject(refusal);
  expect(await view.listMessages(account, listing)).toMatchObject({ offline: true, error: refusal });
});

test("while the server doesn't answer, a search finds stored mail without waiting", async () => {
  await view.listMessages(account, listing);
  const answer = Promise.withResolvers<MessagePage>();
  server.listMessages = () => answer.promise;
  const search = { ...listing, search: { query: 'северного входа' } };
  expect(await view.listMessages(account, search)).toMatchObject({ offline: true, messages: [{ uid: 2 }] });
  const found = { messages: [testMessage(9)], next: null, reset: false, inboxUnread: null };
  answer.resolve(found);
  expect(await view.listMessages(account, search)).toMatchObject(found);
});

test('several searches in a row find stored mail even if the server never answers', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const search = (query: string, signal?: AbortSignal) =>
    view.listMessages(account, { ...listing, search: { query } }, signal);
  server.listMessages = (_account, _options, signal) =>
    new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  for (const query of ['вход', 'северный вход', 'север']) {
    const giveUp = new AbortController();
    const given = search(query, giveUp.signal);
    vi.setSystemTime(Date.now() + 8_000);
    giveUp.abort(new UserError('Открыт другой список писем.'));
    await expect(given).rejects.toThrow('Открыт другой список');
  }
  expect(await search('северного входа')).toMatchObject({ offline: true, messages: [{ uid: 2 }] });
});

test('a cancelled search is not repeated in stored mail', async () => {
  const search = new AbortController();
  const listPage = vi.spyOn(stored.archive, 'listPage');
  server.listMessages = () => {
    search.abort(new UserError('Открыт другой список писем.'));
    return Promise.reject(search.signal.reason);
  };
  const given = view.listMessages(account, { ...listing, search: { query: 'письмо' } }, search.signal);
  await expect(given).rejects.toThrow('Открыт другой список');
  expect(listPage).not.toHaveBeenCalled();
});

test.each<{ what: string; search: MailSearch; found: number[] }>([
  { what: 'a word of the body', search: { query: 'северного входа' }, found: [2] },
  { what: 'the subject', search: { query: 'письмо 3' }, found: [3] },
  { what: 'unread messages', search: { unreadOnly: true }, found: [3, 2] },
  { what: 'starred messages', search: { starredOnly: true }, found: [3] },
  { what: 'attachments', search: { from: 'БОРИС', attachmentsOnly: true }, found: [2] },
  {
    what: 'days',
    search: { since: new Date(Date.UTC(2026, 0, 1, 0, 2)), before: new Date(Date.UTC(2026, 0, 1, 0, 3)) },
    found: [2],
  },
  { what: 'another sender', search: { exactSender: 'vera@velmora.test' }, found: [] },
])('a stored folder can be searched by $what', async ({ search, found }) => {
  const page = await view.listMessages(account, { ...listing, search });
  expect(uids(page)).toEqual(found);
  if (search.query === 'северного входа') expect(page?.messages[0]?.searchSnippet).toContain('северного');
});

test('an unfinished copy is used for lists but not for searches', async () => {
  await setState('INBOX', { backfillTo: 1 });
  server.listMessages = async () => ({ messages: [], next: null, reset: false, inboxUnread: null });
  const search = { ...listing, search: { query: 'письмо' } };
  expect(uids(await view.listMessages(account, { ...listing, source: 'any' }))).toEqual([3, 2, 1]);
  expect(await view.listMessages(account, { ...search, source: 'any' })).not.toHaveProperty('cached');
  expect(uids(await view.listMessages(account, { ...search, source: 'stored' }))).toHaveLength(3);
});

test('copies of another mailbox or folder version are not used', async () => {
  const other = { ...account, username: 'boris' };
  await expect(view.listMessages(other, listing)).rejects.toThrow('Сервер недоступен.');
  expect(await view.listMessages(other, { ...listing, source: 'stored' })).toBeUndefined();
  await expect(view.readMessage(account, { ...ref(1), uidValidity: '6' })).rejects.toThrow(
    'Сервер недоступен.',
  );
  const position = { beforeUid: 3, uidValidity: '6' };
  await expect(view.listMessages(account, { ...listing, position })).rejects.toThrow('Сервер недоступен.');
  expect(await view.listMessages(account, { ...listing, source: 'stored', position })).toMatchObject({
    reset: true,
  });
});

test('a conversation is collected from all stored folders, and from the server if it may have more', async () => {
  const thread = await view.listThread(account, ref(1));
  expect(thread).toMatchObject({
    partial: false,
    messages: [{ uid: 1 }, { uid: 3 }, { uid: 4, folderRole: '\\Archive' }],
  });
  isFresh = false;
  expect(await view.listThread(account, ref(1))).toMatchObject({ partial: true });
  server.listThread = async () => ({ messages: [testMessage(1)], partial: false });
  expect(await view.listThread(account, ref(1))).toEqual({ messages: [testMessage(1)], partial: false });
});

test('a letter that is in the inbox and the archive folder is shown from the inbox in its conversation', async () => {
  // Several replies, because the archive returns messages in no particular order.
  const replies = [11, 12, 13, 14, 15, 16];
  for (const uid of replies) {
    const reply = testMessage(uid, { references: ['<1@velmora.test>'] });
    await putLetter(stored.archive, { ...reply, folder: 'Архив', uid: uid + 100, uidValidity: '9' });
    await putLetter(stored.archive, reply);
  }
  const thread = await view.listThread(account, ref(1));
  expect(uids(thread)).toEqual([1, 3, 4, ...replies]);
});

test('changes by other devices reach the archive with the next list, unless a change made here is newer', async () => {
  const answer = Promise.withResolvers<void>();
  server.listMessages = async () => {
    await answer.promise;
    return {
      messages: [testMessage(3, { read: true })],
      observed: [{ ...ref(1), missing: true }],
      next: null,
      reset: false,
      inboxUnread: 3,
    };
  };
  const late = view.listMessages(account, listing);
  const unstarred = { operation: 'updateFlags', input: { ...ref(3), starred: false } } as const;
  await view.reflectQueuedMutation(account, unstarred, { ok: true }, signal);
  answer.resolve();
  await late;
  // The unread count is compared after everything else on the page.
  await vi.waitFor(() => expect(sync.wake).toHaveBeenCalledWith('a', 'INBOX'));
  expect(await stored.archive.get(ref(3))).toMatchObject({ read: false, starred: false });

  await view.listMessages(account, listing);
  await vi.waitFor(async () => {
    expect(await stored.archive.get(ref(1))).toBeNull();
    expect(await stored.archive.get(ref(3))).toMatchObject({ read: true });
  });
});

test('the folder list is read again if the server reports another unread count', async () => {
  let inboxUnread = 2;
  server.listMessages = async () => ({ messages: [], next: null, reset: false, inboxUnread });
  await view.listMessages(account, listing);
  inboxUnread = 3;
  await view.listMessages(account, listing);
  await vi.waitFor(() => expect(sync.wake).toHaveBeenCalled());
  expect(sync.wake).toHaveBeenCalledExactlyOnceWith('a', 'INBOX');
});

test('a moved message can be read in its new folder at once', async () => {
  const input: BatchInput = {
    folder: 'INBOX',
    uidValidity: '7',
    uids: [2],
    action: 'move',
    destination: 'Архив',
  };
  const undo = [{ sourceUid: 2, uid: 5, folder: 'Архив', uidValidity: '9', destination: 'INBOX' }];
  const result = { applied: [2], moved: true, destination: 'Архив', undo };
  await view.reflectQueuedMutation(account, { operation: 'batchMessages', input }, result, signal);
  expect(await stored.archive.get(ref(2))).toBeNull();
  const moved = { folder: 'Архив', uid: 5, uidValidity: '9' };
  expect(await view.readMessage(account, moved)).toMatchObject({
    ...moved,
    text: expect.stringContaining('Встречаемся'),
  });
});

test('a moved message without a known new UID is only removed from its old folder', async () => {
  const input: BatchInput = { folder: 'INBOX', uidValidity: '7', uids: [2], action: 'archive' };
  const result = { moved: true, destination: 'Архив' };
  await view.reflectQueuedMutation(account, { operation: 'batchMessages', input }, result, signal);
  expect(await stored.archive.get(ref(2))).toBeNull();
  expect(sync.wake).toHaveBeenCalledWith('a', 'Архив');
});

test('a message moved out of the spam folder is no longer shown as spam', async () => {
  const mailboxId = mailboxIdentity(account);
  await stored.archive.replaceFolders('a', [{ path: 'INBOX', name: 'INBOX', specialUse: null, mailboxId }]);
  await putLetter(stored.archive, testMessage(8, { folderRole: '\\Junk' }));
  const page = await view.listMessages(account, { ...listing, source: 'stored' });
  expect(page?.messages[0]).toMatchObject({ uid: 8 });
  expect(page?.messages[0]).not.toHaveProperty('folderRole');
});

test("a damaged copy is replaced by the server's message", async () => {
  for (const file of await stored.messageFiles()) {
    const content = await readFile(file);
    content[content.length - 1] = (content.at(-1) ?? 0) ^ 1;
    await writeFile(file, content);
  }
  const consumed: string[] = [];
  server.withRawMessages = async (_account, refs) =>
    void consumed.push(`server: ${refs.map(({ uid }) => uid)}`);
  await view.withRawMessages(
    account,
    [ref(1), ref(3)],
    async (_source, _size, { uid }) => void consumed.push(String(uid)),
  );
  expect(consumed).toEqual(['server: 1,3']);
  expect(sync.downloadAgain).toHaveBeenCalledWith(expect.objectContaining({ uid: 3 }));

  expect(await view.withLocalAttachment(account, { ...ref(2), index: 0 }, async () => 'damaged')).toBeNull();
  expect(await stored.archive.get(ref(2))).toBeNull();
});

test("a server that can't search in Russian is told of once, and stored letters are found in every folder", async () => {
  const opened = '* 3 EXISTS\n* OK [UIDVALIDITY 7] ok\n* OK [UIDNEXT 4] ok\n$ OK [READ-WRITE]';
  await using outlook = await startScriptedImap({
    LIST: '* LIST () "/" INBOX\n* LIST () "/" &BBAEQARFBDgEMg-\n$ OK',
    ...{ SELECT: opened, EXAMINE: opened },
  });
  const mail = createMailService();
  const there = testAccount({ email: account.email, password: 'secret' }, outlook);
  server = {
    listMessages: (_, ...asked) => mail.listMessages(there, ...asked),
    listAcrossFolders: (_, ...asked) => mail.listAcrossFolders(there, ...asked),
  };
  const search = { source: 'server', search: { query: 'северного входа' } } as const;
  const found = await view.listMessages(account, { folder: 'INBOX', ...search });
  expect(found).toMatchObject({ offline: true, messages: [{ uid: 2 }] });
  expect(found?.error).toBeUndefined();
  const answer = await view.listAcrossFolders(account, { ...search, positions: new Map() });
  expect(answer?.offline).toBe(true);
  expect(answer?.pages.map(({ path, error, page }) => [path, error, uids(page)])).toEqual([
    ['INBOX', undefined, [2]],
    ['Архив', undefined, []],
  ]);
});
