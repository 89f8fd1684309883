import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { CursorListing, ListCursor, MailListQuery } from '../../../shared/mail/listing.ts';
import { type MessageSummary, PROVISIONAL } from '../../../shared/mail/message.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import type { PageSignals } from '../../kit/process/page-signals.ts';
import { EMPTY_FEED, type MailFeed } from '../../model/feed-state.ts';
import { feedScopeKey } from '../../model/message-keys.ts';
import { fillMissingPreviews, mergeMessageSummaries } from '../../model/message-lists.ts';
import { sanitizeUnreadCounts } from '../../model/unread-counts.ts';
import {
  backedOff,
  dropAnswer,
  type Listing,
  type LoadKind,
  listingKey,
  newListing,
  noteOutdated,
} from './feed-listing.ts';
import {
  applyObservedFlags,
  changedKeys,
  hasNextPage,
  keepUnchanged,
  mergeFeedPage,
  missingFromPage,
  settledMoves,
  verificationWindow,
} from './feed-merge.ts';
import {
  loadFacts,
  mergeNextPage,
  newerCounts,
  withOpenEnds,
  withOthers,
  withoutStaleArchive,
} from './feed-reply.ts';
import { withStoredCounts } from './thread-count.ts';
import { groupMessageThreads } from './thread-groups.ts';

const FOCUS_REFRESH_MIN_MS = 5_000;
const ARCHIVE_CHANGE_DEBOUNCE_MS = 2_000;

type LoadOutcome = 'loaded' | 'failed' | 'interrupted';

/** The surroundings of the feed, from `create-message-list.ts`. */
export type FeedDependencies = PageSignals & {
  list(request: MailListQuery, signal: AbortSignal): Promise<CursorListing>;
  publish(feed: MailFeed): void;
};

/** Loads one listing page by page and keeps it current. */
export class MessageFeed {
  #listing: Listing | undefined;
  #feed = EMPTY_FEED;
  #grouped: { from: MessageSummary[]; to: MessageSummary[] } = { from: [], to: [] };
  #reload = 0;
  /** Set while the user waits for new mail. If a server doesn't answer, the window then says that it shows stored letters. */
  #isAskedFor = false;
  readonly #deps: FeedDependencies;

  constructor(dependencies: FeedDependencies) {
    this.#deps = dependencies;
  }

  /** Shows this listing, or nothing without a query. A higher `reload` refreshes the current one. */
  follow(query: MailListQuery | undefined, accounts: readonly PublicMailAccount[], reload: number): void {
    const reloaded = reload !== this.#reload;
    this.#reload = reload;
    const enabled = query !== undefined && accounts.length > 0 && Boolean(query.folder);
    const key = enabled ? listingKey(query, accounts) : undefined;
    if (key === this.#listing?.key) {
      if (reloaded) this.refresh();
      return;
    }
    this.#end();
    if (enabled && key) this.#start(newListing(query, accounts, key));
    else this.#publish(EMPTY_FEED);
  }

  refresh(): void {
    void this.#load('refresh');
  }

  /** Refreshes at the user's request: if a server doesn't answer, the window says so. */
  refreshForUser(): void {
    this.#isAskedFor = true;
    this.refresh();
  }

  /** Refreshes one account whose mail has changed. */
  refreshAccount(accountId: string): void {
    const accounts = this.#listing?.accountIds;
    if (accounts?.has(accountId)) void this.#load('refresh', accounts.size > 1 ? accountId : undefined);
  }

  /** Finds the real places of moved messages, once their accounts have no more queued changes. */
  findMoved(waitingAccounts: readonly string[] = []): void {
    const moved = this.#feed.messages.filter(({ uidValidity }) => uidValidity === PROVISIONAL);
    const accounts = new Set(moved.map(({ accountId }) => accountId));
    for (const accountId of accounts.difference(new Set(waitingAccounts))) this.refreshAccount(accountId);
  }

  /**
   * Reloads an account after the server refused a change that was already shown. Its list of changes wouldn't mention
   * a letter that never moved.
   */
  restoreAccount(accountId: string): void {
    const listing = this.#listing;
    if (!listing?.accountIds.has(accountId)) return;
    delete listing.gmailHistory[accountId];
    dropAnswer(listing);
    this.refreshAccount(accountId);
  }

  loadMore(): Promise<LoadOutcome> {
    return this.#load('more');
  }

  retry(): void {
    this.#isAskedFor = true;
    void this.#load(this.#listing?.failedKind === 'more' ? 'more' : 'refresh');
  }

  /** Keeps these letters in a list of unread ones, from the next change of the list on, also after they were read. */
  keep(keys: ReadonlySet<string>): void {
    if (!this.#listing?.query.unreadOnly) return;
    this.#feed = { ...this.#feed, kept: this.#feed.kept.union(keys) };
  }

  /** Shows a confirmed change before the next listing includes it. */
  update(
    transform: (messages: MessageSummary[]) => MessageSummary[],
    newUnread: (accountId: string) => number = () => 0,
  ): void {
    const listing = this.#listing;
    if (!listing) return;
    dropAnswer(listing);
    const { messages: before } = this.#feed;
    const messages = transform(before);
    if (listing.query.unreadOnly) this.keep(changedKeys(before, messages));
    const counts = Object.entries(this.#feed.inboxUnread).map(([accountId, count]) => [
      accountId,
      Math.max(0, count + newUnread(accountId)),
    ]);
    this.#publish({
      ...this.#feed,
      messages,
      inboxUnread: Object.fromEntries(counts),
    });
  }

  close(): void {
    this.#end();
  }

  #start(listing: Listing): void {
    this.#listing = listing;
    this.#publish({ ...EMPTY_FEED, loading: true });
    this.#deps.watchPage(
      {
        shown: () => this.#onShown(listing),
        online: () => {
          if (!this.#deps.isHidden()) this.refresh();
        },
        archiveChanged: () => {
          if (!listing.cacheFirst || listing.cancelArchiveFill) return;
          listing.cancelArchiveFill = this.#deps.after(ARCHIVE_CHANGE_DEBOUNCE_MS, () => {
            listing.cancelArchiveFill = undefined;
            void this.#fillFromArchive(listing);
          });
        },
      },
      listing.ended.signal,
    );
    void this.#load('initial');
    void this.#fillFromArchive(listing);
  }

  #end(): void {
    const listing = this.#listing;
    this.#listing = undefined;
    listing?.cancelPoll();
    listing?.cancelArchiveFill?.();
    listing?.ended.abort();
  }

  #publish(feed: MailFeed): void {
    this.#feed = feed;
    if (feed.messages !== this.#grouped.from) {
      this.#grouped = { from: feed.messages, to: groupMessageThreads(feed.messages) };
    }
    this.#deps.publish({ ...feed, messages: this.#grouped.to });
  }

  #onShown(listing: Listing): void {
    if (this.#deps.isHidden()) return;
    const backingOff = listing.pollDelay > listing.pollPeriod;
    const age = this.#deps.now() - listing.lastStart;
    const patience = listing.historyInbox || backingOff ? listing.pollDelay : FOCUS_REFRESH_MIN_MS;
    // A negative age means that the clock was set back.
    if (age >= patience || age < 0) this.refresh();
  }

  async #load(kind: LoadKind, accountId?: string): Promise<LoadOutcome> {
    const listing = this.#listing;
    if (!listing) return 'interrupted';
    if (listing.busy) {
      if (kind === 'refresh') noteOutdated(listing, accountId);
      else listing.morePending = true;
      return 'interrupted';
    }
    if (kind === 'more' && !this.#feed.hasMore) return 'interrupted';

    listing.busy = true;
    listing.askedAccount = accountId;
    listing.cancelPoll();
    if (accountId === undefined) listing.lastStart = this.#deps.now();
    const { generation, ended } = listing;
    const request =
      kind === 'more' ? this.#nextPageRequest(listing) : this.#firstPageRequest(listing, kind, accountId);
    this.#publish({
      ...this.#feed,
      loading: kind === 'initial',
      refreshing: kind === 'refresh',
      loadingMore: kind === 'more',
    });
    let outcome: LoadOutcome = 'interrupted';
    try {
      const reply = await this.#deps.list(request, ended.signal);
      if (!ended.signal.aborted && listing.generation === generation) {
        outcome = this.#accept(listing, kind, accountId ? withOthers(reply, this.#feed, accountId) : reply);
      }
    } catch (error) {
      if (!ended.signal.aborted && listing.generation === generation) {
        outcome = 'failed';
        this.#fail(listing, kind, error);
      }
    }
    if (ended.signal.aborted) return outcome;
    // A local change made the answer outdated, so the page that the user waits for is requested again.
    if (kind === 'more' && outcome === 'interrupted') listing.morePending = true;
    this.#settle(listing);
    return outcome;
  }

  #nextPageRequest({ query }: Listing): MailListQuery {
    return { ...query, preferLive: true, cursor: this.#feed.cursor };
  }

  /** The first page of all accounts, or of the one that has changed. */
  #firstPageRequest(listing: Listing, kind: LoadKind, accountId: string | undefined): MailListQuery {
    const { groupId, ...query } = listing.query;
    return {
      ...(accountId ? { ...query, accountId } : listing.query),
      cursor: {},
      preferLive: true,
      inboxStatus: true,
      ...(listing.cacheFirst && { headersOnly: true }),
      ...(listing.historyInbox && { gmailHistory: listing.gmailHistory }),
      ...(kind === 'refresh' && this.#verification(listing, accountId)),
    };
  }

  /** The shown messages whose state the refresh asks for. */
  #verification(listing: Listing, accountId: string | undefined): Pick<MailListQuery, 'verifyMessages'> {
    const { messages } = this.#feed;
    const shown = accountId ? messages.filter((message) => message.accountId === accountId) : messages;
    if (shown.length === 0) return {};
    const { references, nextOffset } = verificationWindow(shown, accountId ? 0 : listing.verifyOffset);
    if (!accountId) listing.verifyOffset = nextOffset;
    return { verifyMessages: references };
  }

  #accept(listing: Listing, kind: LoadKind, answer: CursorListing): LoadOutcome {
    const more = kind === 'more';
    const feed = this.#feed;
    const allFolders = Boolean(listing.query.allFolders);
    listing.livePageSeen = true;
    this.#noteSuccess(listing, kind, answer);

    const current = more ? answer : withoutStaleArchive(answer, listing.liveScopes, allFolders);
    const reply = withOpenEnds(current, feed.cursor, answer.offlineAccounts, allFolders);
    const inboxUnread = newerCounts(feed.inboxUnread, reply, listing.liveAccounts);
    for (const scope of reply.checkedScopes) listing.liveScopes.add(scope);
    for (const account of (allFolders ? reply.checkedAccounts : reply.checkedScopes) ?? []) {
      listing.liveAccounts.add(account);
    }

    const offlineAccounts = [...new Set([...(more ? feed.offlineAccounts : []), ...reply.offlineAccounts])];
    this.#isAskedFor &&= offlineAccounts.length > 0 || reply.errors.length > 0;

    const facts = loadFacts(listing, kind, reply, feed.messages);
    const merged = more ? mergeNextPage(feed, reply, allFolders) : mergeFeedPage(feed, reply, facts);
    const { messages, missing } = applyObservedFlags(merged.messages, reply.observed ?? []);
    const replaced = settledMoves(feed.messages, messages);
    const gone =
      listing.plain && !more ? missingFromPage(feed.messages, messages, reply, facts) : new Set<string>();
    Object.assign(listing.gmailHistory, reply.gmailHistory);
    this.#publish({
      ...feed,
      ...merged,
      messages: keepUnchanged(
        feed.messages,
        fillMissingPreviews(messages, [...feed.messages, ...reply.messages]),
      ),
      removedKeys: missing.union(gone).difference(replaced),
      replaced,
      inboxUnread,
      offlineAccounts,
      // A search is always asked for, and the server may know letters that are not stored here.
      tellsCopies: this.#isAskedFor || Boolean(listing.query.query),
      errors: reply.errors,
    });
    return 'loaded';
  }

  #noteSuccess(listing: Listing, kind: LoadKind, reply: CursorListing): void {
    const failed = reply.errors.length > 0 || reply.offlineAccounts.length > 0;
    const checked = reply.checkedScopes.length > 0 || Boolean(reply.checkedAccounts?.length);
    if (failed) listing.failedKind = kind;
    if (listing.askedAccount !== undefined) return;
    listing.pollDelay = failed && !checked ? backedOff(listing.pollDelay) : listing.pollPeriod;
  }

  #fail(listing: Listing, kind: LoadKind, error: unknown): void {
    listing.failedKind = kind;
    if (listing.askedAccount === undefined) listing.pollDelay = backedOff(listing.pollDelay);
    const message = error instanceof Error ? errorMessage(error) : 'Не удалось получить письма.';
    this.#publish({ ...this.#feed, errors: [{ message }] });
  }

  #settle(listing: Listing): void {
    listing.busy = false;
    const { changedAccounts, askedAccount } = listing;
    const isOutdated = listing.refreshPending || changedAccounts.size > 0;
    const goesOn = !isOutdated && listing.morePending && this.#feed.hasMore;
    this.#publish({ ...this.#feed, loading: false, refreshing: false, loadingMore: goesOn });
    if (listing.refreshPending) {
      listing.refreshPending = false;
      changedAccounts.clear();
      this.refresh();
      return;
    }
    const [changed] = changedAccounts;
    if (changed !== undefined) {
      changedAccounts.delete(changed);
      this.refreshAccount(changed);
      return;
    }
    listing.morePending = false;
    if (goesOn) {
      void this.loadMore();
      return;
    }
    // Frequent refreshes of one account don't delay the next refresh of the others.
    const waited = askedAccount === undefined ? 0 : Math.max(0, this.#deps.now() - listing.lastStart);
    listing.cancelPoll = this.#deps.after(Math.max(0, listing.pollDelay - waited), () => {
      if (!this.#deps.isHidden()) this.refresh();
    });
  }

  /** Shows stored letters until the servers answer. */
  async #fillFromArchive(listing: Listing): Promise<void> {
    if (!listing.cacheFirst || listing.filling || listing.ended.signal.aborted) return;
    listing.filling = true;
    const { generation, ended } = listing;
    try {
      const request = { ...listing.query, cacheOnly: true, cursor: {}, inboxStatus: true };
      const reply = await this.#deps.list(request, ended.signal);
      if (!ended.signal.aborted && listing.generation === generation && reply.cachedScopes.length > 0) {
        this.#mergeArchive(listing, reply);
      }
    } catch {
      // The live answer follows anyway, so a failure here needs no message.
    } finally {
      listing.filling = false;
    }
  }

  #mergeArchive(listing: Listing, reply: CursorListing): void {
    const feed = this.#feed;
    const skipped = new Set(listing.liveScopes);
    if (listing.livePageSeen) for (const message of feed.messages) skipped.add(feedScopeKey(message, false));
    const added = reply.messages.filter((message) => !skipped.has(feedScopeKey(message, false)));
    const shown = withStoredCounts(fillMissingPreviews(feed.messages, reply.messages), reply.messages);
    if (added.length === 0 && shown === feed.messages) return;

    const cursor: ListCursor = { ...feed.cursor };
    const { nextCursor } = withOpenEnds(reply, feed.cursor, reply.cachedScopes, false);
    for (const [scope, position] of Object.entries(nextCursor ?? {})) {
      if (!skipped.has(scope) || !reply.cachedScopes.includes(scope)) cursor[scope] = position;
    }
    const first = added.length > 0 && !listing.livePageSeen;
    this.#publish({
      ...feed,
      messages: added.length > 0 ? mergeMessageSummaries(shown, added) : shown,
      cursor,
      hasMore: feed.errors.length > 0 || hasNextPage(cursor),
      ...(first && {
        loading: false,
        refreshing: listing.busy,
        inboxUnread: { ...sanitizeUnreadCounts(reply.inboxUnread), ...feed.inboxUnread },
      }),
    });
  }
}
