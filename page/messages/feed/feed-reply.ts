import { isOtherLetter } from '../../../shared/mail/letter-identity.ts';
import type { CursorListing, ListCursor } from '../../../shared/mail/listing.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { MailFeed } from '../../model/feed-state.ts';
import { feedScopeKey, messageKey, scopeAccount } from '../../model/message-keys.ts';
import { mergeMessageSummaries } from '../../model/message-lists.ts';
import type { Listing, LoadKind } from './feed-listing.ts';
import type { LoadFacts } from './feed-merge.ts';

/**
 * Drops stored data for scopes that the server has already answered. Letters that the user has just moved there stay:
 * no server has them at that place yet, and the reply tells their state separately.
 */
export function withoutStaleArchive(
  reply: CursorListing,
  liveScopes: ReadonlySet<string>,
  allFolders: boolean,
): CursorListing {
  const stale = new Set(reply.cachedScopes.filter((scope) => liveScopes.has(scope)));
  if (stale.size === 0) return reply;
  const { nextCursor, observed = [] } = reply;
  const positions = nextCursor && Object.entries(nextCursor).filter(([scope]) => !stale.has(scope));
  const told = new Set(observed.map(messageKey));
  return {
    ...reply,
    messages: reply.messages.filter(
      (message) => !stale.has(feedScopeKey(message, allFolders)) || told.has(messageKey(message)),
    ),
    nextCursor: positions && Object.fromEntries(positions),
  };
}

/** Merges new unread counts. Stored counts are used only until the server has answered. */
export function newerCounts(
  known: MailFeed['inboxUnread'],
  { inboxUnread, offlineAccounts }: CursorListing,
  liveAccounts: ReadonlySet<string>,
): MailFeed['inboxUnread'] {
  const counts = { ...known };
  for (const [accountId, count] of Object.entries(inboxUnread)) {
    const isOutdated = offlineAccounts.includes(accountId) && liveAccounts.has(accountId);
    if (count !== null && !isOutdated) counts[accountId] = count;
  }
  return counts;
}

/** Adds the known errors of the other accounts to the answer of one account. */
export function withOthers(reply: CursorListing, feed: MailFeed, accountId: string): CursorListing {
  const errors = feed.errors.flatMap(({ accountId: id, message }) =>
    id && id !== accountId ? [{ accountId: id, message }] : [],
  );
  const offlineAccounts = feed.offlineAccounts.filter((id) => id !== accountId);
  return {
    ...reply,
    errors: [...errors, ...reply.errors],
    offlineAccounts: [...offlineAccounts, ...reply.offlineAccounts],
  };
}

/**
 * A local copy may be incomplete, so its end is not the end of the mailbox. The scope keeps its former position, and
 * older letters stay reachable once the server answers again.
 */
export function withOpenEnds(
  reply: CursorListing,
  before: ListCursor | undefined,
  copiedAccounts: readonly string[],
  allFolders: boolean,
): CursorListing {
  if (!reply.nextCursor || copiedAccounts.length === 0) return reply;
  const nextCursor: ListCursor = {};
  for (const [scope, position] of Object.entries(reply.nextCursor)) {
    const known = before?.[scope];
    if (position || !copiedAccounts.includes(scopeAccount(scope, allFolders))) nextCursor[scope] = position;
    else if (known !== undefined) nextCursor[scope] = known;
  }
  return { ...reply, nextCursor };
}

export function loadFacts(
  listing: Listing,
  kind: LoadKind,
  reply: CursorListing,
  shown: readonly MessageSummary[],
): LoadFacts {
  const allFolders = Boolean(listing.query.allFolders);
  const deltaScopes = new Set(reply.deltaScopes);
  const historyRestarted = Object.keys(reply.gmailHistory ?? {}).filter(
    (account) =>
      !deltaScopes.has(account) &&
      (reply.restartedScopes.includes(account) || listing.gmailHistory[account] === undefined),
  );
  return {
    allFolders,
    refreshing: kind === 'refresh',
    restarted: renumberedScopes(shown, reply, allFolders)
      .difference(deltaScopes)
      .union(new Set(historyRestarted)),
    deltaScopes,
  };
}

/** The scopes in which places of the list now hold other letters. */
function renumberedScopes(
  shown: readonly MessageSummary[],
  { messages }: CursorListing,
  allFolders: boolean,
): Set<string> {
  const byPlace = new Map(messages.map((message) => [messageKey(message), message]));
  const replaced = shown.filter((message) => {
    const now = byPlace.get(messageKey(message));
    // A size of 0 means that the server couldn't read the letter, so it wasn't known.
    return now !== undefined && message.size > 0 && isOtherLetter(message, now);
  });
  return new Set(replaced.map((message) => feedScopeKey(message, allFolders)));
}

export function mergeNextPage(
  feed: MailFeed,
  reply: CursorListing,
  allFolders: boolean,
): Pick<MailFeed, 'messages' | 'cursor' | 'hasMore'> {
  const kept = feed.messages.filter(
    (message) => !reply.restartedScopes.includes(feedScopeKey(message, allFolders)),
  );
  return {
    messages: mergeMessageSummaries(kept, reply.messages),
    cursor: reply.nextCursor,
    hasMore: reply.hasMore,
  };
}
