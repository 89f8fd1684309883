import { isDeepStrictEqual } from 'node:util';
import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import type { GmailArchiveSource } from '../../gmail/archive-source.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import { archiveStatus, downloadStatus, type StoredCopy } from '../download/archive-status.ts';
import { type DiskPause, missingSpace } from '../download/disk-pause.ts';
import { createTicker } from '../download/ticker.ts';
import { type MailArchive, MIN_FREE_BYTES } from '../store/mail-archive.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';
import { mailboxIdentity } from '../store/mailbox-identity.ts';
import { checkedArchive } from './checked-archive.ts';
import { runGmailStep } from './gmail-comparison.ts';
import { createGmailQuota } from './gmail-quota.ts';
import type { GmailArchiveJob, GmailStep } from './gmail-step.ts';

const REFRESH_MS = 60_000;
const CONTINUE_MS = 100;
const FRESH_CATALOG_MS = 2 * REFRESH_MS;
const LONGEST_LIMIT_MS = 3_600_000;

type Options = {
  archive: MailArchive;
  mail: GmailArchiveSource;
  /** The connected Gmail mailboxes of the profile. */
  loadAccounts: () => Promise<MailAccount[]>;
  /** Whether the user has paused the download. */
  loadPaused?: () => Promise<boolean>;
  describeError: (error: unknown) => string;
  onChange?: () => void;
  /** Settles when the user waits for no mail server. */
  myTurn?: () => Promise<void>;
  /** What the download of one mailbox may ask of Gmail. */
  unitsPerMinute?: number;
};

/** Downloads the connected Gmail mailboxes in the background, one small step of one mailbox at a time. */
export function createGmailArchiveSync(options: Options): MailArchiveWorker {
  const { archive, loadAccounts, describeError } = options;
  const { loadPaused = async () => false, onChange = () => {}, myTurn = async () => {} } = options;
  const quota = createGmailQuota(options.mail, options.unitsPerMinute);
  const ticker = createTicker(tick, REFRESH_MS);
  const jobs = new Map<string, GmailArchiveJob>();
  const removedAccounts = new Set<string>();
  const invalidated = new Set<string>();
  let pausedNow: boolean | undefined;
  let diskPause: DiskPause<GmailArchiveJob> | undefined;
  let active: { job: GmailArchiveJob; cancellation: AbortController } | undefined;

  /** Runs the step that is due and tells how long there is nothing to do afterwards. */
  async function tick(): Promise<number> {
    if (ticker.isStopped() || (await isPaused())) return REFRESH_MS;
    const accounts = (await servedAccounts()).filter(isConnected);
    planAccounts(accounts);
    const [job] = [...jobs.values()].sort((one, other) => one.dueAt - other.dueAt);
    if (!job) return REFRESH_MS;
    const waitMs = job.dueAt - performance.now();
    if (waitMs > 0) return Math.min(waitMs, REFRESH_MS);

    const minFreeBytes = diskPause?.minFreeBytes ?? MIN_FREE_BYTES;
    const freeBytes = await archive.freeSpaceBytes();
    const account = accounts.find(({ id }) => id === job.id);
    if (ticker.isStopped() || pausedNow || !account || removedAccounts.has(job.id)) return REFRESH_MS;
    if (freeBytes !== null && freeBytes < minFreeBytes) {
      diskPause = { job, minFreeBytes, waitForSpace: true };
      onChange();
      return REFRESH_MS;
    }
    diskPause = undefined;
    await run(job, account);
    return 0;
  }

  async function run(job: GmailArchiveJob, account: MailAccount): Promise<void> {
    const cancellation = new AbortController();
    const { signal } = cancellation;
    const { generation } = job;
    let waitMs: number;
    active = { job, cancellation };
    try {
      job.isUnderWay = await runGmailStep(stepOf(job, account, signal));
      const restMs = quota.restUntil(account.id) - performance.now();
      waitMs = job.isUnderWay ? Math.max(CONTINUE_MS, restMs) : REFRESH_MS;
      job.failures = 0;
      if (job.error !== undefined) {
        job.error = undefined;
        onChange();
      }
    } catch (error) {
      job.isUnderWay = false;
      if (!signal.aborted && errorCode(error) !== 'GMAIL_ARCHIVE_CHANGED') noteFailure(job, error);
      waitMs = retryDelay(job, error);
    } finally {
      active = undefined;
    }
    job.dueAt = job.generation === generation ? performance.now() + waitMs : 0;
  }

  function stepOf(job: GmailArchiveJob, account: MailAccount, signal: AbortSignal): GmailStep {
    /** Stopping, pausing and removing cancel the step, so only the connection is left to look at. */
    async function check(): Promise<void> {
      signal.throwIfAborted();
      const current = (await loadAccounts()).find(({ id }) => id === account.id);
      signal.throwIfAborted();
      const isSame =
        current !== undefined &&
        isConnected(current) &&
        isDeepStrictEqual(current.cloudConnection, account.cloudConnection) &&
        mailboxIdentity(current) === mailboxIdentity(account);
      if (!isSame) throw new UserError('Подключение Gmail изменилось.', { code: 'GMAIL_ARCHIVE_CHANGED' });
    }
    return {
      ...{ account, job, signal, myTurn, onChange },
      archive: checkedArchive(archive, check),
      mail: quota.mail,
      async getCatalog() {
        const { generation } = job;
        const catalog = await quota.mail.archiveCatalog(account, signal);
        await check();
        if (job.generation === generation) {
          job.catalogAt = Date.now();
          invalidated.delete(account.id);
        }
        return catalog;
      },
      isCatalogInvalidated: () => invalidated.has(account.id),
    };
  }

  function noteFailure(job: GmailArchiveJob, error: unknown): void {
    const requiredBytes = missingSpace(error);
    if (requiredBytes === undefined) job.error = describeError(error);
    else {
      const minFreeBytes = Math.max(MIN_FREE_BYTES, requiredBytes);
      diskPause = { job, minFreeBytes, waitForSpace: requiredBytes > 0 };
    }
    job.failures += 1;
    onChange();
  }

  function retryDelay({ failures }: GmailArchiveJob, error: unknown): number {
    if (diskPause) return REFRESH_MS;
    // Gmail may say itself when it wants to be asked again.
    const { retryAt = 0 } = Object(error) as { retryAt?: number };
    const limitMs = Math.min(retryAt - Date.now(), LONGEST_LIMIT_MS);
    return Math.max(limitMs, REFRESH_MS * 2 ** Math.min(4, Math.max(1, failures) - 1));
  }

  function planAccounts(accounts: readonly MailAccount[]): void {
    const listed = new Set(accounts.map(({ id }) => id));
    for (const id of jobs.keys()) if (!listed.has(id)) jobs.delete(id);
    for (const id of listed) {
      if (!jobs.has(id)) jobs.set(id, newJob(id));
    }
  }

  async function servedAccounts(): Promise<MailAccount[]> {
    return (await loadAccounts()).filter(({ id }) => !removedAccounts.has(id));
  }

  const isPaused = async () => pausedNow ?? loadPaused();

  function cancel(accountId = active?.job.id): void {
    if (active?.job.id !== accountId) return;
    active?.cancellation.abort(new UserError('Загрузка почты прервана.', { code: 'ARCHIVE_CANCELLED' }));
  }

  const wake: MailArchiveWorker['wake'] = (accountId, _path, { invalidate, retryFailures } = {}) => {
    const isOfPause = accountId === undefined || diskPause?.job?.id === accountId;
    if ((invalidate || retryFailures) && isOfPause) diskPause = undefined;
    const woken = accountId === undefined ? [...jobs.keys()] : [accountId];
    for (const id of woken) {
      const job = jobs.get(id);
      if (job) {
        job.dueAt = 0;
        job.generation += 1;
        job.retryFailures ||= retryFailures === true;
      }
      if (!invalidate) continue;
      invalidated.add(id);
      cancel(id);
    }
    ticker.schedule();
  };

  async function problemOf({ id }: MailAccount, { states }: StoredCopy): Promise<string | undefined> {
    const failed = states.flatMap((state) => state?.failed ?? []);
    const areTooLarge = failed.length > 0 && failed.every(({ emailId }) => emailId === undefined);
    const problem = areTooLarge ? 'Некоторые письма Gmail превышают лимит локального архива.' : undefined;
    return jobs.get(id)?.error ?? problem;
  }

  return {
    start: ticker.start,
    async stop() {
      ticker.stop();
      cancel();
      await ticker.settled();
    },
    wake,

    async status() {
      const [accounts, isPausedNow] = await Promise.all([servedAccounts(), isPaused()]);
      return downloadStatus({
        ...{ archive, accounts, diskPause },
        isPaused: isPausedNow,
        // It also rests between two steps, and must not seem to be done each time.
        isRunning: () => active !== undefined || [...jobs.values()].some(({ isUnderWay }) => isUnderWay),
        resume: ticker.schedule,
        accountStatus: (account, storedBytes) =>
          archiveStatus(
            { archive: copyOf(archive, account), describeError, problemOf },
            account,
            storedBytes,
          ),
      });
    },

    async removeAccount(accountId) {
      removedAccounts.add(accountId);
      invalidated.delete(accountId);
      if (diskPause?.job?.id === accountId) diskPause = undefined;
      if (active?.job.id === accountId) {
        cancel(accountId);
        await ticker.settled();
      }
      jobs.delete(accountId);
      await archive.removeAccount(accountId);
    },

    pauseChanged(paused) {
      pausedNow = paused;
      if (paused) cancel();
      wake();
    },

    invalidateFolderCatalog: (accountId) => wake(accountId, undefined, { invalidate: true }),
    isFolderCatalogInvalidated: (accountId) => invalidated.has(accountId),
    hasFreshFolderCatalog(accountId) {
      const { error, catalogAt = 0 } = jobs.get(accountId) ?? {};
      const isDownloading = !ticker.isStopped() && !pausedNow && !diskPause;
      const isRecent = error === undefined && !isPauseOver(catalogAt + FRESH_CATALOG_MS, FRESH_CATALOG_MS);
      return isDownloading && !invalidated.has(accountId) && isRecent;
    },

    /** Which letter it was only Gmail's own list tells. What is there stays and is not downloaded again. */
    downloadAgain: ({ accountId }) => wake(accountId, undefined, { retryFailures: true }),
  };
}

const newJob = (id: string): GmailArchiveJob => {
  return { id, dueAt: 0, generation: 0, isUnderWay: false, failures: 0, retryFailures: false };
};

/** The archive without what was stored of another mailbox that the account once was. */
function copyOf(archive: MailArchive, account: MailAccount): MailArchive {
  const mailboxId = mailboxIdentity(account);
  async function getFolders(accountId: string) {
    const folders = await archive.getFolders(accountId);
    return folders?.filter((folder) => folder.mailboxId === mailboxId) ?? null;
  }
  const count: MailArchive['count'] = async (accountId, ...rest) =>
    (await getFolders(accountId))?.length ? archive.count(accountId, ...rest) : 0;
  return { ...archive, getFolders, count };
}

const isConnected = (account: MailAccount) =>
  isManagedGmail(account) && account.cloudConnection?.status === 'connected';
