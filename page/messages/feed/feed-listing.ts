import { isManagedGmail, type PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { MailListQuery } from '../../../shared/mail/listing.ts';
import { methodEpochsByAccount } from '../../model/message-keys.ts';

const FEED_POLL_MS = 30_000;
const FEED_SLOW_POLL_MS = 60_000;
const GMAIL_INBOX_POLL_MS = 60_000;
const FEED_MAX_BACKOFF_MS = 300_000;

export type LoadKind = 'initial' | 'refresh' | 'more';

export type Listing = {
  query: MailListQuery;
  accountIds: ReadonlySet<string>;
  key: string;
  ended: AbortController;
  /** Whether the local archive answers first. */
  cacheFirst: boolean;
  /** Set without a search or filter. Only then does a message missing from a page no longer exist. */
  plain: boolean;
  /** Set when Gmail reports only the changes since the last request. */
  historyInbox: boolean;
  pollPeriod: number;
  pollDelay: number;
  busy: boolean;
  /** The account that is being refreshed alone; undefined when all are. */
  askedAccount: string | undefined;
  refreshPending: boolean;
  /** Accounts that changed during the current request and must be refreshed after it. */
  changedAccounts: Set<string>;
  /** Set when the next page was requested during another request. */
  morePending: boolean;
  /** Incremented with every local change, so that answers to older requests are ignored. */
  generation: number;
  lastStart: number;
  failedKind: LoadKind;
  liveScopes: Set<string>;
  liveAccounts: Set<string>;
  livePageSeen: boolean;
  verifyOffset: number;
  gmailHistory: Record<string, string>;
  cancelPoll: () => void;
  cancelArchiveFill: (() => void) | undefined;
  filling: boolean;
};

export function newListing(
  query: MailListQuery,
  accounts: readonly PublicMailAccount[],
  key: string,
): Listing {
  const { allFolders, starredOnly, unreadOnly, filters = {} } = query;
  const plain =
    !query.query &&
    !starredOnly &&
    !unreadOnly &&
    !filters.from &&
    !filters.since &&
    !filters.until &&
    !filters.attachmentsOnly;
  const historyInbox = accounts.some(isManagedGmail) && query.folder === 'INBOX' && !allFolders && plain;
  const period = historyInbox
    ? GMAIL_INBOX_POLL_MS
    : allFolders || query.query
      ? FEED_SLOW_POLL_MS
      : FEED_POLL_MS;
  return {
    query: { ...query, methodEpochs: methodEpochsByAccount(accounts) },
    accountIds: new Set(accounts.map(({ id }) => id)),
    key,
    ended: new AbortController(),
    cacheFirst: !allFolders && !query.query,
    plain,
    historyInbox,
    pollPeriod: period,
    pollDelay: period,
    busy: false,
    askedAccount: undefined,
    refreshPending: false,
    changedAccounts: new Set(),
    morePending: false,
    generation: 0,
    lastStart: 0,
    failedKind: 'refresh',
    liveScopes: new Set(),
    liveAccounts: new Set(),
    livePageSeen: false,
    verifyOffset: 0,
    gmailHistory: {},
    cancelPoll: () => {},
    cancelArchiveFill: undefined,
    filling: false,
  };
}

/** The current request may miss the latest change, so another one must follow. */
export function noteOutdated(listing: Listing, accountId: string | undefined): void {
  if (accountId === undefined) listing.refreshPending = true;
  else listing.changedAccounts.add(accountId);
}

/** After a local change, drops the answer that is on its way, because it shows the former state, and asks again. */
export function dropAnswer(listing: Listing): void {
  listing.generation += 1;
  if (listing.busy) noteOutdated(listing, listing.askedAccount);
}

/** Equal keys mean the same listing: the same query over the same connections. */
export function listingKey(query: MailListQuery, accounts: readonly PublicMailAccount[]): string {
  const mailboxes = accounts.map((account) => {
    const { id, email, provider, cloudConnection } = account;
    if (!cloudConnection || (!isManagedGmail(account) && cloudConnection.methodEpoch === undefined))
      return id;
    const { status, revision, methodEpoch } = cloudConnection;
    return [id, email.toLowerCase(), provider, cloudConnection.id, status, revision, methodEpoch];
  });
  return JSON.stringify([mailboxes, query]);
}

export function backedOff(delay: number): number {
  return Math.min(delay * 2, FEED_MAX_BACKOFF_MS);
}
