/*
 * Checks paged mail listings against in-memory servers: one kind of page is continued by a cursor,
 * the other starts at a number. A randomized test drives a small simulated mailbox through
 * arrivals, moves and failures, passes the cursor of one answer to the next request, and then
 * compares what was listed with what the folders still hold. The other cursor tests use
 * hand-written answers to pin down single rules, such as refused queries, search dates, Gmail
 * history and partial failures.
 */
import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { ManagedImapAccount, PasswordAccount } from '../../shared/accounts/account.ts';
import {
  type CursorListing,
  folderScope,
  type ListCursor,
  type ListPosition,
  type MailListQuery,
} from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { testMessage } from '../../tests/test-message.ts';
import type { AcrossFoldersOptions, ListingOptions, MessagePage } from '../mail/access/mail-access.ts';
import { listCursorPage } from './cursor-page.ts';
import type { ListingMail } from './merged-listing.ts';
import { listOffsetPage } from './offset-page.ts';

const server = { host: 'mail.example', port: 993, secure: true };
function account(id: string): PasswordAccount {
  const email = `${id}@mail.example`;
  return {
    id,
    provider: 'custom',
    email,
    displayName: id,
    username: email,
    password: 'p',
    imap: server,
    smtp: server,
  };
}
/**
 * The date defaults to the UID in seconds, so a higher UID also means a later message, and sorting
 * by date gives the same order as sorting by UID.
 */
function message(accountId: string, folder: string, uid: number, date = uid): MessageSummary {
  const id = `${accountId}:${folder}:${uid}`;
  return testMessage(uid, { id, accountId, folder, date: new Date(date * 1000).toISOString() });
}
/**
 * Without `next`, the page says that the folder has no older messages.
 */
function page(messages: MessageSummary[], next: ListPosition | null = null): MessagePage {
  return { messages, next, reset: false, inboxUnread: null };
}

/** Folders of several accounts on a server with two messages per page. */
class SimulatedMail implements ListingMail {
  /**
   * The keys come from folderScope. The UIDs of a folder ascend, because new ones are appended;
   * #page relies on this when it takes the newest from the end.
   */
  readonly folders = new Map<string, number[]>();
  failing = false;
  /**
   * One counter serves all folders, so a message that leaves a folder and comes back gets a UID
   * not used before.
   */
  #lastUid = 0;

  arrive(scope: string) {
    const uids = this.folders.get(scope) ?? [];
    this.folders.set(scope, [...uids, ++this.#lastUid]);
  }
  /**
   * Takes the message in the middle, so a folder with UIDs 1, 2 and 3 loses 2. In the target the
   * message gets a new UID and counts as newly arrived. The removal is stored before `arrive`
   * reads the list, which matters when both scopes are the same.
   */
  move(from: string, to: string) {
    const uids = this.folders.get(from) ?? [];
    if (uids.length === 0) return;
    this.folders.set(from, uids.toSpliced(Math.floor(uids.length / 2), 1));
    this.arrive(to);
  }
  #page(accountId: string, folder: string, position: ListPosition | undefined): MessagePage {
    const uids = this.folders.get(folderScope(accountId, folder)) ?? [];
    // Without a position the limit is infinity, so the first page starts at the newest message.
    const older = uids.filter((uid) => uid < (position?.beforeUid ?? Number.POSITIVE_INFINITY));
    const shown = older.slice(-2);
    // A position is returned only if something older than the two shown remains. With UIDs 1, 2
    // and 3 the first page shows 3 and 2 and continues before 2; the second shows 1 and ends with
    // null.
    const next = older.length > 2 && shown[0] ? { beforeUid: shown[0], uidValidity: '7' } : null;
    return page(
      shown.toReversed().map((uid) => message(accountId, folder, uid)),
      next,
    );
  }
  async listMessages({ id }: { id: string }, options: ListingOptions) {
    if (this.failing && id === 'b') throw new Error('Сервер не ответил.');
    return this.#page(id, options.folder ?? '', options.position);
  }
  async listAcrossFolders({ id }: { id: string }, options: AcrossFoldersOptions) {
    // While the server fails, account b is lost as a whole and the other accounts lose one folder,
    // so a listing meets both kinds of failure at once.
    if (this.failing && id === 'b') throw new Error('Сервер не ответил.');
    // A folder with position null is finished and gets no page, while a folder missing from the
    // map starts at its newest message. An error carries the requested position along.
    const pages = ['INBOX', 'Работа'].map((path) => {
      const position = options.positions.get(path);
      if (this.failing && path === 'Работа') return { path, position, error: new Error('Занято.') };
      return position === null
        ? { path, position }
        : { path, position, page: this.#page(id, path, position) };
    });
    return { pages, inboxUnread: null };
  }
}

test('no message is lost or duplicated while mail arrives or moves and servers fail', async () => {
  const accounts = ['a', 'b', 'c'].map(account);
  const scopes = accounts.flatMap(({ id }) => [folderScope(id, 'INBOX'), folderScope(id, 'Работа')]);
  const scope = fc.constantFrom(...scopes);
  // The two scopes of a move are drawn independently, so a move within one folder can occur as
  // well.
  const event = fc.oneof(
    fc.record({ kind: fc.constant('page' as const), failing: fc.boolean() }),
    fc.record({ kind: fc.constant('arrive' as const), scope }),
    fc.record({ kind: fc.constant('move' as const), scope, to: scope }),
  );
  await fc.assert(
    fc.asyncProperty(
      fc.boolean(),
      fc.array(scope, { maxLength: 40 }),
      fc.array(event, { maxLength: 40 }),
      async (allFolders, initial, events) => {
        const mail = new SimulatedMail();
        for (const target of initial) mail.arrive(target);
        const listed: string[] = [];
        // Holds the highest UID listed from each folder. Later pages only go down from the first
        // one, so mail above this UID arrived after the folder was first read and isn't expected
        // in the listing.
        const newestAtStart = new Map<string, number>();
        let cursor: ListCursor = {};
        const nextPage = async (): Promise<CursorListing> => {
          const answer = await listCursorPage(mail, accounts, { cursor, allFolders });
          for (const { accountId, folder, uid } of answer.messages) {
            const key = folderScope(accountId, folder);
            listed.push(`${key}${uid}`);
            newestAtStart.set(key, Math.max(uid, newestAtStart.get(key) ?? 0));
          }
          // The cursor is the only thing carried from one page to the next, also after a page with
          // failures.
          cursor = answer.nextCursor;
          return answer;
        };
        for (const step of events) {
          if (step.kind === 'arrive') mail.arrive(step.scope);
          else if (step.kind === 'move') mail.move(step.scope, step.to);
          else {
            mail.failing = step.failing;
            await nextPage();
          }
        }
        // Failures must end here. A listing with errors reports hasMore, so the loop below would
        // not finish while account b fails.
        mail.failing = false;
        while ((await nextPage()).hasMore);

        // A set drops repeats, so equal lengths mean that nothing was listed twice.
        expect(listed).toHaveLength(new Set(listed).size);
        // Only messages that are still in their folder are compared. One that was moved away
        // before its page came need not appear under its old UID.
        for (const [key, uids] of mail.folders) {
          if (!allFolders && !key.includes('INBOX')) continue;
          // If 5 is the highest UID listed and the folder now holds 2, 5 and 9, then 2 and 5 must
          // have been listed and 9 is not required. A folder from which nothing was listed counts
          // as 0, so nothing is demanded of it.
          const olderThanStart = uids.filter((uid) => uid <= (newestAtStart.get(key) ?? 0));
          expect(listed).toEqual(expect.arrayContaining(olderThanStart.map((uid) => `${key}${uid}`)));
        }
      },
    ),
  );
});

const ref = { accountId: 'a', folder: 'INBOX', uid: 1, uidValidity: '7' };
// The 1001 references are all the same one, so the limit applies before duplicates are merged. The
// Gmail case needs preferLive, because the history is validated only for a live listing of the
// plain inbox.
test.each<[text: string, query: object]>([
  ['Некорректная позиция в списке.', { cursor: [] }],
  ['Некорректная позиция в почтовом ящике.', { cursor: { a: { beforeUid: 0, uidValidity: '7' } } }],
  ['Некорректная позиция в папке.', { cursor: { a: null }, allFolders: true }],
  ['Некорректный адрес отправителя.', { exactSender: '  ' }],
  ['Некорректные фильтры поиска.', { filters: { from: 'a\nb' } }],
  ['Укажите дату в формате ГГГГ-ММ-ДД.', { filters: { since: '2026-1-02' } }],
  ['Некорректная дата поиска.', { filters: { since: '2026-02-30' } }],
  ['Дата начала позже даты окончания.', { filters: { since: '2026-02-02', until: '2026-02-01' } }],
  ['Выберите не более 1000 писем для проверки.', { verifyMessages: new Array(1001).fill(ref) }],
  ['Некорректная ссылка на письмо для проверки.', { verifyMessages: [{ ...ref, uidValidity: '0' }] }],
  ['Некорректная позиция истории Gmail.', { preferLive: true, gmailHistory: { a: '0' } }],
])('a listing is refused with "%s" before any server is asked', async (text, query) => {
  const unreachable: ListingMail = {
    listMessages: () => Promise.reject(new Error('asked')),
    listAcrossFolders: () => Promise.reject(new Error('asked')),
  };
  // A cursor in the query replaces the empty one. In a one-folder listing, a server's rejection is
  // collected in the result and the promise still resolves, so a rejection with this text comes
  // from the validation.
  await expect(listCursorPage(unreachable, [account('a')], { cursor: {}, ...query })).rejects.toThrow(text);
});

test('a provider gets days as exact times, and only its own messages to check', async () => {
  const asked: ListingOptions[] = [];
  const mail: ListingMail = {
    async listMessages(_account, options) {
      asked.push(options);
      return page([]);
    },
    listAcrossFolders: async () => undefined,
  };
  // Account b is finished, so only a is asked, and the empty folder name becomes INBOX. Of the
  // four references one remains: the repeated one is merged, account c isn't part of the listing,
  // and the callback turns down the one with a methodEpoch.
  const query: MailListQuery = {
    folder: '',
    cursor: { b: null },
    preferLive: true,
    exactSender: ' Anna@Mail.example ',
    filters: { from: ' Анна ', since: '2026-03-01', until: '2026-03-01' },
    verifyMessages: [ref, ref, { ...ref, accountId: 'c' }, { ...ref, uid: 2, methodEpoch: 3 }],
  };
  const listing = await listCursorPage(
    mail,
    ['a', 'b'].map(account),
    query,
    ({ methodEpoch }) => !methodEpoch,
  );

  expect(asked).toHaveLength(1);
  // Both dates name the same day. The last day is included, so the range runs from midnight UTC on
  // 1 March to midnight UTC on 2 March.
  expect(asked[0]).toMatchObject({
    folder: 'INBOX',
    verifyMessages: [ref],
    search: {
      exactSender: 'anna@mail.example',
      from: 'Анна',
      since: new Date('2026-03-01T00:00:00Z'),
      before: new Date('2026-03-02T00:00:00Z'),
    },
  });
  expect(listing).toMatchObject({ hasMore: false, nextCursor: { a: null, b: null }, checkedScopes: ['a'] });
});

test("new changes of a connected Gmail inbox don't affect the position for older messages", async () => {
  const gmail: ManagedImapAccount = {
    id: 'g',
    provider: 'gmail',
    email: 'g@gmail.example',
    displayName: 'g',
    cloudConnection: { id: 'k', ownerId: 'o', status: 'connected', revision: 1 },
  };
  const mail: ListingMail = {
    // Only a request from history point 11 is answered with changes. The first request has no
    // known point, sends null and gets an ordinary page.
    async listMessages(_account, { gmailHistoryId }) {
      return {
        ...page([message('g', 'INBOX', 9)]),
        gmailHistoryId: '12',
        gmailHistoryDelta: gmailHistoryId === '11',
      };
    },
    listAcrossFolders: async () => undefined,
  };
  const query: MailListQuery = { cursor: {}, preferLive: true };
  const first = await listCursorPage(mail, [gmail], query);
  // An answer with changes adds no position for the account, so the end of this short page can't
  // be taken for the end of the older messages.
  const changes = await listCursorPage(mail, [gmail], { ...query, gmailHistory: { g: '11' } });

  expect(first).toMatchObject({ nextCursor: { g: null }, gmailHistory: { g: '12' } });
  expect(first.deltaScopes).toBeUndefined();
  expect(changes).toMatchObject({ nextCursor: {}, gmailHistory: { g: '12' }, deltaScopes: ['g'] });
});

test('the sync service gets the positions of all folders of its mailbox', async () => {
  const managed: ManagedImapAccount = {
    id: 'm',
    provider: 'custom',
    email: 'm@mail.example',
    displayName: 'm',
    cloudConnection: { id: 'k', ownerId: 'o', status: 'connected', revision: 1 },
  };
  const position = { beforeUid: 5, uidValidity: '7' };
  const asked: unknown[] = [];
  const mail: ListingMail = {
    listMessages: async () => undefined,
    async listAcrossFolders({ id }, options) {
      // The positions arrive as a Map; a plain object is easier to compare below.
      asked.push(Object.fromEntries(options.positions));
      if (id === 'a') throw new Error('Нет связи.');
      // The message lies in one folder but was found through the page of another. The listing
      // therefore reports both, as `folder` and `scopePath`.
      const archived = { ...page([message('m', 'Отчёты', 1)]), cached: true };
      const failed = { path: 'INBOX', position, error: new Error('Занято.') };
      // INBOX fails without a page, while the second folder has an error and a cached page
      // together, so its message is listed and its error is reported too.
      return { pages: [failed, { ...failed, path: 'Все', page: archived }], inboxUnread: 4, offline: true };
    },
  };
  const cursor = {
    [folderScope('m', 'INBOX')]: position,
    [folderScope('m', 'Все')]: null,
    [folderScope('a', 'Работа')]: position,
  };
  const listing = await listCursorPage(mail, [managed, account('a')], {
    cursor,
    allFolders: true,
    inboxStatus: true,
  });

  expect(asked).toEqual([{ INBOX: position, Все: null }, { Работа: position }]);
  // The errors alone make hasMore true. Account a failed as a whole, so its error names no folder,
  // and the position it was asked with survives in the cursor.
  expect(listing).toMatchObject({
    hasMore: true,
    nextCursor: cursor,
    messages: [{ folder: 'Отчёты', scopePath: 'Все' }],
    errors: [
      { accountId: 'm', message: 'INBOX: Занято.' },
      { accountId: 'm', message: 'Все: Занято.' },
      { accountId: 'a', message: 'Нет связи.' },
    ],
    inboxUnread: { m: 4 },
    cachedScopes: [folderScope('m', 'Все')],
    offlineAccounts: ['m'],
  });
});

test('a page by number starts after the same number of messages of each account', async () => {
  const mail = new SimulatedMail();
  // Account a gets UIDs 1 to 130, and the single message of b then gets 131.
  for (let count = 0; count < 130; count += 1) mail.arrive(folderScope('a', 'Дела'));
  mail.arrive(folderScope('b', 'Дела'));
  const accounts = [account('a'), account('b')];
  const pageFrom = async (offset: number) => {
    const { messages, hasMore } = await listOffsetPage(mail, accounts, { folder: 'Дела', offset });
    return [messages.length, messages[0]?.uid, hasMore];
  };
  // The offset is applied to each account separately. At 0 the page has 60 messages of a and the
  // one of b, 61 in all. At 60, account a continues with UID 130 - 60 = 70 and b has nothing left.
  // At 120 the last 10 remain.
  expect(await pageFrom(0)).toEqual([61, 131, true]);
  expect(await pageFrom(60)).toEqual([60, 70, true]);
  expect(await pageFrom(120)).toEqual([10, 10, false]);
  await expect(pageFrom(-1)).rejects.toThrow('Некорректный диапазон писем');
  mail.failing = true;
  expect((await listOffsetPage(mail, accounts, { folder: 'Дела' })).errors).toMatchObject([
    { accountId: 'b' },
  ]);
});
