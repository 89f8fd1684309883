import type { CursorListing, ListCursor, ListPosition } from '../../../shared/mail/listing.ts';
import {
  isUidValidity,
  type MessageRef,
  type MessageSummary,
  type ObservedMessage,
  PROVISIONAL,
} from '../../../shared/mail/message.ts';
import type { MailFeed } from '../../model/feed-state.ts';
import { feedScopeKey, messageKey, messageRef, scopeAccount } from '../../model/message-keys.ts';
import { mergeMessageSummaries } from '../../model/message-lists.ts';
import { withExactCount } from './thread-count.ts';

const VERIFY_BATCH_MAX = 512;

export type LoadFacts = {
  allFolders: boolean;
  refreshing: boolean;
  /** Scopes whose whole list is replaced, because its history was lost or its UIDs now belong to other letters. */
  restarted: ReadonlySet<string>;
  /** Scopes whose answer holds only changes. */
  deltaScopes: ReadonlySet<string>;
};

/** Only a position given as a UID tells which older messages still exist. */
function isPositionCursor(position: ListPosition | null | undefined): boolean {
  return position?.pageToken !== undefined || position?.beforeDate !== undefined;
}

/** Merges a new first page into the list. Pages loaded earlier stay, and so does the position behind them. */
export function mergeFeedPage(
  feed: MailFeed,
  reply: CursorListing,
  facts: LoadFacts,
): Pick<MailFeed, 'messages' | 'cursor' | 'hasMore'> {
  const { nextCursor } = reply;
  const { allFolders, refreshing, restarted, deltaScopes } = facts;
  const pageEnds = pageEndByScope(reply, allFolders);
  const checked = new Set(reply.checkedScopes);
  const isGone = goneFolders(reply, allFolders);

  const kept = feed.messages.filter((message) => {
    const scope = feedScopeKey(message, allFolders);
    if (restarted.has(scope)) return false;
    if (deltaScopes.has(scope)) return true;
    if (isGone(scope)) return false;
    const end = pageEnds.get(scope);
    if (!checked.has(scope) || isKept(feed, message, end)) return true;
    if (!refreshing) return false;
    const next = nextCursor[scope];
    return isPositionCursor(next) || (Boolean(next) && isOlder(message, end));
  });

  const positions = Object.entries({ ...feed.cursor, ...nextCursor }).filter(([scope]) => !isGone(scope));
  const deeper = refreshing ? deeperPositions(feed, nextCursor, pageEnds, facts) : {};
  const cursor: ListCursor = { ...Object.fromEntries(positions), ...deeper };
  return {
    messages: mergeMessageSummaries(kept, reply.messages),
    cursor,
    hasMore: reply.errors.length > 0 || hasNextPage(cursor),
  };
}

/** A moved letter gets another key as soon as its real place is known, and so do all letters of a renumbered folder. */
function isKept({ kept }: MailFeed, message: MessageSummary, end: PageEnd | undefined): boolean {
  const { uidValidity } = message;
  const isCurrent = uidValidity !== PROVISIONAL && (!end || end.uidValidity === uidValidity);
  return isCurrent && kept.has(messageKey(message));
}

/** The positions behind the pages that were loaded before this first page was read again. */
function deeperPositions(
  feed: MailFeed,
  nextCursor: ListCursor,
  pageEnds: ReadonlyMap<string, PageEnd>,
  { allFolders, restarted, deltaScopes }: LoadFacts,
): ListCursor {
  const deeper: ListCursor = {};
  const shownByScope = Map.groupBy(feed.messages, (message) => feedScopeKey(message, allFolders));
  for (const [scope, end] of pageEnds) {
    const next = nextCursor[scope];
    const before = feed.cursor?.[scope];
    if (!next || before === undefined || isPositionCursor(next)) continue;
    if (restarted.has(scope) || deltaScopes.has(scope)) continue;
    if (before && before.uidValidity === next.uidValidity && before.beforeUid > next.beforeUid) continue;
    const overlaps = shownByScope
      .get(scope)
      ?.some((message) => message.uidValidity === end.uidValidity && message.uid >= end.uid);
    if (overlaps) deeper[scope] = before;
  }
  return deeper;
}

export function hasNextPage(cursor: ListCursor): boolean {
  return Object.values(cursor).some((position) => position !== null);
}

type PageEnd = { uid: number; uidValidity: string | undefined };

function isOlder(message: MessageSummary, end: PageEnd | undefined): boolean {
  return end !== undefined && message.uidValidity === end.uidValidity && message.uid < end.uid;
}

/** Returns a test for folders that the answer no longer lists. */
function goneFolders(reply: CursorListing, allFolders: boolean): (scope: string) => boolean {
  if (!allFolders || !reply.availableScopes) return () => false;
  const available = new Set(reply.availableScopes);
  const live = new Set(reply.checkedAccounts);
  return (scope) => !available.has(scope) && live.has(scopeAccount(scope, true));
}

/** The end of the answer in each scope: its smallest UID, or the next page's start if it has no messages. */
function pageEndByScope({ messages, nextCursor }: CursorListing, allFolders: boolean): Map<string, PageEnd> {
  const ends = new Map<string, PageEnd>();
  for (const message of messages) {
    if (message.uidValidity === PROVISIONAL) continue;
    const scope = feedScopeKey(message, allFolders);
    const end = ends.get(scope);
    if (!end || message.uid < end.uid)
      ends.set(scope, { uid: message.uid, uidValidity: message.uidValidity });
  }
  for (const [scope, next] of Object.entries(nextCursor ?? {})) {
    if (next && !ends.has(scope)) ends.set(scope, { uid: next.beforeUid, uidValidity: next.uidValidity });
  }
  return ends;
}

/** Messages that must be gone, because a live first page no longer has them. */
export function missingFromPage(
  shown: readonly MessageSummary[],
  merged: readonly MessageSummary[],
  reply: CursorListing,
  { allFolders, deltaScopes }: LoadFacts,
): Set<string> {
  const pageEnds = pageEndByScope(reply, allFolders);
  const checked = new Set(reply.checkedScopes);
  const present = new Set(merged.map(messageKey));
  const missing = shown.filter((message) => {
    const scope = feedScopeKey(message, allFolders);
    const next = reply.nextCursor?.[scope];
    if (deltaScopes.has(scope) || !checked.has(scope) || isPositionCursor(next)) return false;
    return !present.has(messageKey(message)) && !(next && isOlder(message, pageEnds.get(scope)));
  });
  return new Set(missing.map(messageKey));
}

/** Reuses the objects of unchanged messages, so that a refresh redraws only the changed rows. */
export function keepUnchanged(before: MessageSummary[], after: MessageSummary[]): MessageSummary[] {
  const known = new Map(before.map((message) => [messageKey(message), message]));
  const messages = after.map((message) => {
    const old = known.get(messageKey(message));
    if (!old || old === message) return message;
    const current = withExactCount(message, old);
    return JSON.stringify(old) === JSON.stringify(current) ? old : current;
  });
  const same = messages.length === before.length && messages.every((message, i) => message === before[i]);
  return same ? before : messages;
}

/** The listed messages that a local change has replaced by a new version. */
export function changedKeys(
  before: readonly MessageSummary[],
  after: readonly MessageSummary[],
): Set<string> {
  const unchanged = new Set(before);
  return new Set(after.filter((message) => !unchanged.has(message)).map(messageKey));
}

/** Applies the server's answers about messages that were verified. */
export function applyObservedFlags(
  messages: MessageSummary[],
  observed: readonly ObservedMessage[],
): { messages: MessageSummary[]; missing: Set<string> } {
  const byPlace = new Map(observed.map((entry) => [messageKey(entry), entry]));
  const missing = new Set(observed.filter((entry) => entry.missing).map(messageKey));
  if (byPlace.size === 0) return { messages, missing };
  const current = messages.flatMap((message) => {
    const entry = byPlace.get(messageKey(message));
    if (!entry) return message;
    if (entry.missing) return [];
    const { read, starred } = entry;
    return read === message.read && starred === message.starred ? message : { ...message, read, starred };
  });
  return { messages: current, missing };
}

/** Maps provisional places of moved messages to their real ones. */
export function settledMoves(
  shown: readonly MessageSummary[],
  merged: readonly MessageSummary[],
): Map<string, MessageSummary> {
  const provisional = shown.filter((message) => message.uidValidity === PROVISIONAL);
  const settled = new Map<string, MessageSummary>();
  if (provisional.length === 0) return settled;
  const present = new Set(merged.map(messageKey));
  const inPlace = Map.groupBy(merged, ({ accountId, folder }) => JSON.stringify([accountId, folder]));
  for (const message of provisional) {
    const key = messageKey(message);
    if (present.has(key)) continue;
    const candidates = inPlace.get(JSON.stringify([message.accountId, message.folder])) ?? [];
    const row =
      candidates.find(({ emailId }) => emailId && emailId === message.emailId) ??
      candidates.find(({ messageId }) => messageId && messageId === message.messageId);
    if (row) settled.set(key, row);
  }
  return settled;
}

/** The next messages to verify. The window advances through a long list with each refresh. */
export function verificationWindow(
  messages: readonly MessageSummary[],
  offset: number,
): { references: MessageRef[]; nextOffset: number } {
  const candidates = messages.filter(({ uidValidity }) => isUidValidity(uidValidity));
  const count = candidates.length;
  if (count <= VERIFY_BATCH_MAX) return { references: candidates.map(messageRef), nextOffset: 0 };
  const start = offset % count;
  const window = [...candidates.slice(start), ...candidates.slice(0, start)].slice(0, VERIFY_BATCH_MAX);
  return { references: window.map(messageRef), nextOffset: (start + VERIFY_BATCH_MAX) % count };
}
