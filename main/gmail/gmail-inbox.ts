import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
import { isPauseOver } from '../kit/pause-over.ts';
import { isPassingTrouble } from '../kit/repeated-reads.ts';
import type { ListingOptions, MessagePage } from '../mail/mail-provider.ts';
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

/** The list that the page asks for again and again: the inbox without a search or a filter. */
export function ordinaryInbox({ folder = 'INBOX', search }: ListingOptions): boolean {
  return folder === 'INBOX' && !search;
}

/**
 * Lists inboxes with as few requests as possible. A refresh only reads what has changed, a first page serves whoever
 * asks for one again soon, and after a refusal for too many requests Gmail is left alone for a while.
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
        // A page can do without a letter that Gmail keeps back, a list of changes can't.
        const isKeptBack = code !== 'GMAIL_API_RATE' && isPassingTrouble(error);
        const isExpired = code === 'GMAIL_HISTORY_EXPIRED' || code === 'GMAIL_ARCHIVE_PAGE_EXPIRED';
        if (!isExpired && !isKeptBack) throw error;
      });
      if (delta) return delta;
    }
    // Asked for before the page: what arrives meanwhile is told by the next refresh.
    const gmailHistoryId = await currentHistory(operation.ask);
    const { verifyMessages: _, ...firstPage } = inboxOptions;
    let isWhole = true;
    const onLeftOut = () => {
      isWhole = false;
    };
    const page = await listPage({ folders }, operation, INBOX, { ...firstPage, onLeftOut });
    // The history would never tell of a letter that this page lacks, so the next refresh begins anew.
    return { ...page, reset: start !== null, ...(isWhole && { gmailHistoryId }) };
  }

  /** Several requests that ran into one limit together count as one. */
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
        // A mailbox that can't be used any more must not look as if it could.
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

    /** The user has changed something: a page from before that is no answer any more. */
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

/** Forgets the oldest entry of a full map. */
function makeRoom(kept: Map<string, unknown>, size: number): void {
  const [oldest] = kept.keys();
  if (kept.size >= size && oldest !== undefined) kept.delete(oldest);
}

/** Whoever asks for the same meanwhile gets the same answer. */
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
