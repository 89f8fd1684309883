/*
 * Simulates mail servers for tests of the message feed, on virtual time. The feed receives
 * dependencies() in place of the real ones, its requests go through #list, and answer() builds
 * each page from the current messages or the archive. Tests steer it by changing the public fields
 * and moving the clock, then read the last published feed and the recorded requests.
 */
import type { CursorListing, ListPosition, MailListQuery } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import type { FeedDependencies } from '../messages/feed/message-feed.ts';
import { EMPTY_FEED, type MailFeed } from '../model/feed-state.ts';
import { VirtualTime } from './virtual-time.ts';

/** Inboxes on a server that answers late, out of order or not at all. */
export class SimulatedInboxes {
  readonly time = new VirtualTime();
  /**
   * Queries in the order they were sent, including those later aborted or failed.
   */
  readonly requests: MailListQuery[] = [];
  readonly accountIds: string[];
  messages: MessageSummary[] = [];
  /** The local copy, which may be outdated. It answers while the server is offline. */
  archive: MessageSummary[] = [];
  /** Letters that the user has just moved here. Every answer has them and tells their state. */
  moved: MessageSummary[] = [];
  /**
   * Changes where answers come from but doesn't make requests fail; that is what failing does.
   */
  offline = false;
  /**
   * Counts letters for each account, so a page of two accounts may hold twice as many.
   */
  pageSize = 4;
  latency = 10;
  failing = false;
  hidden = false;
  feed: MailFeed = EMPTY_FEED;
  /**
   * Undefined until the feed calls watchPage. A test calls these handlers to play page events.
   */
  events: Parameters<FeedDependencies['watchPage']>[0] | undefined;

  constructor(...accountIds: string[]) {
    this.accountIds = accountIds;
  }

  /**
   * The functions read the fields when called, so a test may change hidden or offline after the
   * feed is created. The clock's after can be passed bare because it is an arrow function bound to
   * its instance.
   */
  dependencies(): FeedDependencies {
    return {
      list: (query, signal) => this.#list(query, signal),
      now: () => this.time.now,
      after: this.time.after,
      isHidden: () => this.hidden,
      watchPage: (events) => {
        this.events = events;
      },
      publish: (feed) => {
        this.feed = feed;
      },
    };
  }

  #list(query: MailListQuery, signal: AbortSignal): Promise<CursorListing> {
    this.requests.push(query);
    const { promise, resolve, reject } = Promise.withResolvers<CursorListing>();
    // Latency and failure are fixed when the request is sent, so changing them affects only later
    // requests. Letters and the offline flag are read halfway through.
    const { latency, failing } = this;
    // An abort rejects at once. The timers still run, but settling the promise again has no
    // effect.
    signal.addEventListener('abort', () => reject(signal.reason));
    // The server reads the mailbox halfway through the request, so the answer may be outdated when it arrives.
    this.time.after(latency / 2, () => {
      // With a latency of 10, a request sent at 0 is read at 5 and arrives at 10, so a letter
      // added at 7 is not in it.
      const reply = this.answer(query);
      this.time.after(latency / 2, () => (failing ? reject(new Error('Нет связи')) : resolve(reply)));
    });
    return promise;
  }

  answer({ accountId, ...query }: MailListQuery): CursorListing {
    const { cursor = {}, verifyMessages = [], cacheOnly, headersOnly } = query;
    const accountIds = accountId ? [accountId] : this.accountIds;
    const fromArchive = cacheOnly || this.offline;
    const known = [...(fromArchive ? this.archive : this.messages), ...this.moved];
    const nextCursor: Record<string, ListPosition | null> = {};
    const pages = accountIds.map((accountId) => {
      // A null cursor means the account is exhausted, and the bound 0 lets no positive uid
      // through. An account without a cursor starts from its newest letter.
      const before = cursor[accountId] === null ? 0 : (cursor[accountId]?.beforeUid ?? Infinity);
      const older = known
        .filter((message) => message.accountId === accountId && message.uid < before)
        .sort((a, b) => b.uid - a.uid);
      const page = older.slice(0, this.pageSize);
      const last = page.at(-1);
      // With a page size of 4 and uids 1 to 6, the first page is 6, 5, 4, 3 and the cursor says
      // beforeUid 3. The next page is 2, 1, and the cursor becomes null.
      nextCursor[accountId] =
        last && older.length > page.length ? { beforeUid: last.uid, uidValidity: '7' } : null;
      return page;
    });
    return {
      messages: headersOnly ? pages.flat().map((message) => ({ ...message, preview: '' })) : pages.flat(),
      errors: [],
      hasMore: Object.values(nextCursor).some((next) => next !== null),
      nextCursor,
      inboxUnread: {},
      restartedScopes: [],
      checkedScopes: fromArchive ? [] : accountIds,
      cachedScopes: fromArchive && this.archive.length > 0 ? accountIds : [],
      offlineAccounts: this.offline ? accountIds : [],
      observed: [...(fromArchive ? [] : verifyMessages), ...this.moved].map(
        ({ accountId, folder, uid, uidValidity = '' }) => {
          const place = { accountId, folder, uid, uidValidity };
          // Looks in the server's messages even when the page came from the archive. Only a letter
          // from verifyMessages can turn out missing, as moved ones are part of this search.
          const message = [...this.messages, ...this.moved].find(
            (listed) => listed.uid === uid && listed.accountId === accountId,
          );
          return message
            ? { ...place, read: message.read, starred: message.starred }
            : { ...place, missing: true };
        },
      ),
    };
  }
}
