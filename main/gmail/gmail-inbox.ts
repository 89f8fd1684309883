import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import { isPauseOver } from '../kit/waiting/pause-over.ts';
import { isPassingTrouble } from '../kit/waiting/repeated-reads.ts';
import type { ListingOptions, MessagePage } from '../mail/access/mail-access.ts';
import type { FolderList } from './folder-list.ts';
import { invalidResponse, rateLimited } from './gmail-errors.ts';
import { INBOX } from './gmail-folders.ts';
import { currentHistory } from './gmail-history.ts';
import { listPage } from './gmail-listing.ts';
import type { BeginOperation, GmailOperation } from './gmail-operation.ts';
import { isHistoryId } from './gmail-values.ts';
import { inboxMetadataConcurrency, refreshInbox } from './inbox-refresh.ts';

const inboxPageSize = 20;
const inboxRetryMs = 60_000;
const maxInboxRetryMs = 300_000;
const maxInboxSnapshots = 64;
const MAX_PAUSES = 500;

type Pause = { delay: number; until: number; length: number };
type Snapshot = { accountId: string; at: number; page: MessagePage };
type Dependencies = { begin: BeginOperation; folders: FolderList };

/** Whether this is the list that the page polls: the inbox without a search or a filter. */
export function ordinaryInbox({ folder = 'INBOX', search }: ListingOptions): boolean {
  return folder === 'INBOX' && !search;
}

/**
 * Lists inboxes with as few requests as possible: a refresh reads only the changes, a first page is cached for a
 * short time, and after a rate limit Gmail gets no requests for a while.
 */
export function createGmailInbox({ begin, folders }: Dependencies) {
  const pauses = new Map<string, Pause>();
  const pending = new Map<string, Promise<MessagePage>>();
  const snapshots = new Map<string, Snapshot>();

  async function loadInbox(operation: GmailOperation, options: ListingOptions): Promise<MessagePage> {
    const { gmailHistoryId: start, position } = options;
    const inboxOptions = { ...options, atOnce: inboxMetadataConcurrency };
    if (position || start === undefined) return listPage({ folders }, operation, INBOX, inboxOptions);
    if (start !== null) {
      const delta = await refreshInbox(operation, start, options).catch((error) => {
        const code = errorCode(error);
        // When Gmail fails to deliver a message, a full page can leave it out, but a list of changes can't.
        const isKeptBack = code !== 'GMAIL_API_RATE' && isPassingTrouble(error);
        const isExpired = code === 'GMAIL_HISTORY_EXPIRED' || code === 'GMAIL_ARCHIVE_PAGE_EXPIRED';
        if (!isExpired && !isKeptBack) throw error;
      });
      if (delta) return delta;
    }
    // Read before the page, so that the next refresh includes messages that arrive meanwhile.
    const gmailHistoryId = await currentHistory(operation.ask);
    const { verifyMessages: _, ...firstPage } = inboxOptions;
    let isWhole = true;
    const onLeftOut = () => {
      isWhole = false;
    };
    const page = await listPage({ folders }, operation, INBOX, { ...firstPage, onLeftOut });
    // The history never mentions a message that is missing from this page, so the next refresh loads a full page again.
    return { ...page, reset: start !== null, ...(isWhole && { gmailHistoryId }) };
  }

  /** Concurrent requests that hit the same limit count as one. */
  function extendPause(key: string, retryAt: number): void {
    const pause = pauses.get(key);
    const now = Date.now();
    const isExtended = pause !== undefined && isRunning(pause, now);
    const factor = isExtended ? 1 : 2;
    const delay = Math.min(maxInboxRetryMs, (pause?.delay ?? inboxRetryMs / 2) * factor);
    if (!pause) makeRoom(pauses, MAX_PAUSES);
    const until = Math.max(now + delay, isExtended ? pause.until : 0, retryAt);
    pauses.set(key, { delay, until, length: until - now });
  }

  return {
    async listInbox(
      account: MailAccount,
      options: ListingOptions,
      signal?: AbortSignal,
    ): Promise<MessagePage> {
      const { gmailHistoryId, position, inboxStatus, verifyMessages } = options;
      if (typeof gmailHistoryId === 'string' && !isHistoryId(gmailHistoryId)) throw invalidResponse();
      const limit = Math.min(inboxPageSize, options.limit ?? inboxPageSize);
      const { ownerId, id, revision } = account.cloudConnection ?? {};
      const mailboxKey = JSON.stringify([account.id, ownerId, id, revision]);
      const snapshotKey = JSON.stringify([mailboxKey, limit, inboxStatus]);

      const now = Date.now();
      const snapshot = gmailHistoryId === null && !position ? snapshots.get(snapshotKey) : undefined;
      const pause = pauses.get(mailboxKey);
      const isLimited = pause !== undefined && isRunning(pause, now);
      if (snapshot && isYounger(snapshot, isLimited ? maxInboxRetryMs : inboxRetryMs)) {
        // Checks that the mailbox can still be used before it is shown from the cache.
        await begin(account, { signal });
        return isLimited ? offlineInbox(snapshot.page) : snapshot.page;
      }
      if (isLimited) throw rateLimited(pause.until);

      const start = async () => loadInbox(await begin(account, { signal }), { ...options, limit });
      const isShared = !signal && (gmailHistoryId !== undefined || !verifyMessages?.length);
      const loadKey = JSON.stringify([snapshotKey, gmailHistoryId, position]);
      try {
        const page = await (isShared ? once(pending, loadKey, start) : start());
        if (pauses.get(mailboxKey) === pause) pauses.delete(mailboxKey);
        if (page.gmailHistoryId && !page.gmailHistoryDelta) {
          snapshots.delete(snapshotKey);
          makeRoom(snapshots, maxInboxSnapshots);
          snapshots.set(snapshotKey, {
            accountId: account.id,
            at: Date.now(),
            page: { ...page, reset: false },
          });
        }
        return page;
      } catch (error) {
        if (errorCode(error) !== 'GMAIL_API_RATE') throw error;
        extendPause(mailboxKey, Number((error as { retryAt?: number }).retryAt ?? 0));
        if (snapshot && isYounger(snapshot, maxInboxRetryMs)) return offlineInbox(snapshot.page, error);
        throw error;
      }
    },

    /** Called after a change by the user: the cached pages are out of date. */
    forget({ id }: MailAccount): void {
      for (const [key, { accountId }] of snapshots) if (accountId === id) snapshots.delete(key);
    },

    close(): void {
      for (const kept of [pauses, pending, snapshots]) kept.clear();
    },
  };
}

const isRunning = ({ until, length }: Pause, now: number) => !isPauseOver(until, length, now);
const isYounger = ({ at }: Snapshot, age: number) => !isPauseOver(at + age, age);

const offlineInbox = (page: MessagePage, error: unknown = rateLimited()): MessagePage => ({
  ...page,
  cached: true,
  offline: true,
  error,
});

/** Deletes the oldest entry of a full map. */
function makeRoom(kept: Map<string, unknown>, size: number): void {
  const [oldest] = kept.keys();
  if (kept.size >= size && oldest !== undefined) kept.delete(oldest);
}

/** Concurrent calls with the same key share one request. */
function once<Result>(
  pending: Map<string, Promise<Result>>,
  key: string,
  start: () => Promise<Result>,
): Promise<Result> {
  const running = pending.get(key);
  if (running) return running;
  const answer = start().finally(() => pending.delete(key));
  pending.set(key, answer);
  return answer;
}
