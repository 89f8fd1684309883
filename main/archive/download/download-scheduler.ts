import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { MailArchiveStatus } from '../../../shared/archive/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { isPauseOver } from '../../kit/waiting/pause-over.ts';
import { type MailArchive, MIN_FREE_BYTES } from '../store/mail-archive.ts';
import { archiveStatus, downloadStatus, type StoredCopy } from './archive-status.ts';
import { type DiskPause, missingSpace } from './disk-pause.ts';
import { createTicker } from './ticker.ts';

export const REFRESH_MS = 60_000;
export const CONTINUE_MS = 100;
const FRESH_CATALOG_MS = 2 * REFRESH_MS;

export type DownloadJob = {
  readonly accountId: string;
  /** By `performance.now()`, which changes of the system clock don't affect. 0 means now. */
  dueAt: number;
  /** Increased by every event that makes a running step out of date. */
  generation: number;
  /** Whether the next step retries all failed messages at once. */
  retriesFailures: boolean;
  error?: string | undefined;
  /** When a folder list was last read that was still current at the end. */
  refreshedAt?: number | undefined;
};

export type DownloadOptions = {
  archive: MailArchive;
  /** The accounts to download, in the order of the profile. */
  loadAccounts: () => Promise<MailAccount[]>;
  loadPaused?: () => Promise<boolean>;
  describeError: (error: unknown) => string;
  onChange?: () => void;
  /** Resolves when no request by the user needs the mail servers, or when `isAwaited` says that one needs this connection. */
  myTurn?: (isAwaited?: () => boolean) => Promise<void>;
};

type Download<Job> = Pick<DownloadOptions, 'archive' | 'loadAccounts' | 'loadPaused' | 'describeError'> & {
  onChange: () => void;
  isReachable: (account: MailAccount) => boolean;
  /** Creates jobs for new accounts and deletes those of removed accounts. */
  plan: (accounts: readonly MailAccount[]) => void;
  /** The job that is due first. */
  next: () => Job | undefined;
  /**
   * Does one step and returns the delay before the next one. `signal` is aborted when it has to end, `closing` as well
   * when it mustn't wait for the server any more.
   */
  runStep: (job: Job, account: MailAccount, signal: AbortSignal, closing: AbortSignal) => Promise<number>;
  /** Handles a failure other than a full disk and returns the delay before the next attempt. */
  afterFailure: (job: Job, error: unknown, isCancelled: boolean) => number;
  forget: (accountId: string) => void;
  problemOf: (account: MailAccount, copy: StoredCopy) => Promise<string | undefined>;
};
type ActiveJob<Job> = {
  job: Job;
  ending: AbortController;
  closing: AbortController;
  /** Never rejects. */
  ended: Promise<void>;
};

/** Runs the download's jobs when they are due, one at a time, so that requests by the user come first. */
export function createDownloadScheduler<Job extends DownloadJob>(download: Download<Job>) {
  const { archive, loadAccounts, loadPaused = async () => false, describeError, onChange } = download;
  const removedAccounts = new Set<string>();
  /** Accounts whose stored folder list is out of date. */
  const invalidated = new Set<string>();
  const ticker = createTicker(tick, REFRESH_MS);
  let active: ActiveJob<Job> | undefined;
  let pausedNow: boolean | undefined;
  let diskPause: DiskPause<Job> | undefined;
  let connectionGeneration = 0;

  /** Runs the next due job and returns the time until another one is due. */
  async function tick(): Promise<number> {
    if (ticker.isStopped() || (await isPaused())) return REFRESH_MS;
    const loadedGeneration = connectionGeneration;
    const accounts = (await servedAccounts()).filter(download.isReachable);
    if (connectionGeneration !== loadedGeneration) return 0;
    download.plan(accounts);

    const job = download.next();
    const waitMs = job ? job.dueAt - performance.now() : REFRESH_MS;
    if (!job || waitMs > 0) return Math.min(waitMs, REFRESH_MS);

    const { generation } = job;
    const freeBytes = await archive.freeSpaceBytes();
    if (ticker.isStopped() || pausedNow) return REFRESH_MS;
    const account = accounts.find(({ id }) => id === job.accountId);
    if (!account || removedAccounts.has(account.id) || job.generation !== generation) return 0;
    const minFreeBytes = diskPause?.minFreeBytes ?? MIN_FREE_BYTES;
    if (freeBytes !== null && freeBytes < minFreeBytes) {
      const isNews = diskPause === undefined;
      diskPause = { ...diskPause, minFreeBytes, waitForSpace: true };
      if (isNews) onChange();
      return REFRESH_MS;
    }
    diskPause = undefined;
    const ending = new AbortController();
    const closing = new AbortController();
    active = { job, ending, closing, ended: run(job, account, ending.signal, closing.signal) };
    await active.ended;
    active = undefined;
    return diskPause ? REFRESH_MS : 0;
  }

  async function run(
    job: Job,
    account: MailAccount,
    signal: AbortSignal,
    closing: AbortSignal,
  ): Promise<void> {
    const { generation } = job;
    let waitMs: number;
    try {
      waitMs = await download.runStep(job, account, signal, closing);
      const hadFailed = job.error !== undefined;
      job.error = undefined;
      if (hadFailed) onChange();
    } catch (error) {
      const requiredBytes = signal.aborted ? undefined : missingSpace(error);
      if (requiredBytes !== undefined) {
        const minFreeBytes = Math.max(MIN_FREE_BYTES, requiredBytes);
        diskPause = { job, minFreeBytes, waitForSpace: requiredBytes > 0 };
        onChange();
        return;
      }
      waitMs = download.afterFailure(job, error, signal.aborted);
    }
    job.dueAt = job.generation === generation ? performance.now() + waitMs : 0;
  }

  async function servedAccounts(): Promise<MailAccount[]> {
    return (await loadAccounts()).filter(({ id }) => !removedAccounts.has(id));
  }

  async function isPaused(): Promise<boolean> {
    return pausedNow ?? loadPaused();
  }

  /** Ends the running step. Unless that must happen at once, its connection can be used again. */
  function cancel(isAffected: (job: Job) => boolean, { atOnce = true } = {}): void {
    if (!active || !isAffected(active.job)) return;
    const reason = new UserError('Загрузка почты прервана.', { code: 'ARCHIVE_CANCELLED' });
    active.ending.abort(reason);
    if (atOnce) active.closing.abort(reason);
  }

  return {
    invalidated,
    cancel,
    start: ticker.start,
    async stop(): Promise<void> {
      ticker.stop();
      cancel(() => true);
      await ticker.settled();
    },

    /** Makes the jobs due now and marks their running steps as out of date. */
    wake(jobs: readonly Job[], { invalidate = false, retryFailures = false } = {}): void {
      for (const job of jobs) {
        job.generation += 1;
        job.dueAt = 0;
        job.retriesFailures ||= retryFailures;
        if (diskPause?.job === job && (retryFailures || invalidate)) diskPause = undefined;
      }
      ticker.schedule();
    },
    /** Accounts that were loaded earlier are out of date. */
    connectionChanged(): void {
      connectionGeneration += 1;
    },
    /** The caller has to wake the jobs that should continue. */
    pauseChanged(paused: boolean): void {
      pausedNow = paused;
      if (paused) cancel(() => true);
    },

    /** `copyOf` returns the part of the archive that belongs to an account. */
    async status(isBusy = () => false, copyOf = (_: MailAccount) => archive): Promise<MailArchiveStatus> {
      const [accounts, isPausedNow] = await Promise.all([servedAccounts(), isPaused()]);
      const { problemOf } = download;
      return downloadStatus({
        archive,
        accounts,
        diskPause,
        isPaused: isPausedNow,
        isRunning: () => active !== undefined || isBusy(),
        resume: ticker.schedule,
        accountStatus: (account, storedBytes) =>
          archiveStatus({ archive: copyOf(account), describeError, problemOf }, account, storedBytes),
      });
    },

    async removeAccount(accountId: string): Promise<void> {
      removedAccounts.add(accountId);
      invalidated.delete(accountId);
      if (diskPause?.job?.accountId === accountId) diskPause = undefined;
      cancel((job) => job.accountId === accountId);
      // Waits only for this account's step, because another server may be slow.
      if (active?.job.accountId === accountId) await active.ended;
      download.forget(accountId);
      await archive.removeAccount(accountId);
    },

    /** Whether the folder list read by this job is still current. */
    isFresh(accountId: string, { error, refreshedAt = 0 }: Partial<DownloadJob> = {}): boolean {
      const isDownloading = !ticker.isStopped() && !pausedNow && !diskPause;
      const isRecent = error === undefined && !isPauseOver(refreshedAt + FRESH_CATALOG_MS, FRESH_CATALOG_MS);
      return isDownloading && !invalidated.has(accountId) && isRecent;
    },
  };
}

export function newDownloadJob(accountId: string): DownloadJob {
  return { accountId, dueAt: 0, generation: 0, retriesFailures: false };
}
