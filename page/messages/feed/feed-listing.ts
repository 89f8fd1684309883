import { isManagedGmail, type PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { MailListQuery } from '../../../shared/mail/listing.ts';
import { methodEpochsByAccount } from '../../model/message-keys.ts';

const FEED_POLL_MS = 30_000;
const FEED_SLOW_POLL_MS = 60_000;
const GMAIL_INBOX_POLL_MS = 60_000;
const FEED_MAX_BACKOFF_MS = 300_000;

export type LoadKind = 'initial' | 'refresh' | 'more';

/** The working state of one listing, from its start until another one takes its place. */
export type Listing = {
  query: MailListQuery;
  accountIds: ReadonlySet<string>;
  key: string;
  ended: AbortController;
  /** Answered from the local archive first. */
  cacheFirst: boolean;
  /** Neither a search nor a filter, so that a message missing from a page is gone. */
  plain: boolean;
  /** Polled by the mailbox's history, which tells only what changed. */
  historyInbox: boolean;
  pollPeriod: number;
  pollDelay: number;
  busy: boolean;
  /** The only account that is being asked; undefined when it is all of them. */
  askedAccount: string | undefined;
  refreshPending: boolean;
  /** Accounts that have changed while something else was loading. */
  changedAccounts: Set<string>;
  /** The next page was asked for while something else was loading. */
  morePending: boolean;
  /** Rises with every local change. An answer to an older question is dropped. */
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

/** What is loading now will not show the latest change, of one account or of any. */
export function noteOutdated(listing: Listing, accountId: string | undefined): void {
  if (accountId === undefined) listing.refreshPending = true;
  else listing.changedAccounts.add(accountId);
}

/** After a change here: the answer that is on its way shows what was before. The same is asked again. */
export function dropAnswer(listing: Listing): void {
  listing.generation += 1;
  if (listing.busy) noteOutdated(listing, listing.askedAccount);
}

/** Whatever makes it another listing: what is asked for, and the connection of each mailbox it is asked of. */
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
