/*
 * Keeps stored mailboxes current with a loop driven by one timer. Each tick loads the accounts,
 * brings the job list in line with them and runs at most one step, either a folder list refresh or
 * a folder scan; its result sets the next wait. Wake-ups, pauses and invalidations only mark jobs
 * as due, raise their generation or abort the active step, and leave the work to the next tick.
 * Because that state can change during any await, it is checked again before a step starts and
 * when it ends. Nothing is scheduled until start has been called.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';
import { type MailArchive, MIN_FREE_BYTES } from '../services/archive/mail-archive.ts';
import type { MailArchiveWorker } from '../services/archive/mail-archive-worker.ts';
import type { MailProvider } from '../services/mail/mail-provider.ts';
import { type ArchiveJob, ArchiveJobs } from './archive-jobs.ts';
import { archiveStatus } from './archive-status.ts';
import { refreshCatalog } from './catalog-refresh.ts';
import { type DiskPause, missingSpace } from './disk-pause.ts';
import { scanFolder } from './folder-scan.ts';
import { managedImapUnavailable } from './retained-archive.ts';

const REFRESH_MS = 60_000;
const RETRY_MS = 60_000;
const CONTINUE_MS = 100;
const FRESH_CATALOG_MS = 2 * REFRESH_MS;

type Options = {
  archive: MailArchive;
  /** The mail servers themselves. */
  mail: Pick<MailProvider, 'listFolders' | 'withArchiveMailbox'>;
  /** The accounts to download, in the order of the profile. */
  loadAccounts: () => Promise<MailAccount[]>;
  /** Whether the user has paused the download. */
  loadPaused?: () => Promise<boolean>;
  describeError: (error: unknown) => string;
  onChange?: () => void;
  /** Settles when the user waits for no mail server. */
  myTurn?: () => Promise<void>;
};

type ActiveJob = { job: ArchiveJob; cancellation: AbortController };
export type MailArchiveSync = Required<MailArchiveWorker>;

/**
 * Downloads every message of every folder in the background. It does one thing at a time, over one connection, so that
 * whatever the user asks for goes before it.
 */
export function createMailArchiveSync(options: Options): MailArchiveSync {
  const { archive, mail, loadAccounts, describeError } = options;
  const { loadPaused = async () => false, onChange = () => {}, myTurn = async () => {} } = options;
  const jobs = new ArchiveJobs();
  const removedAccounts = new Set<string>();
  const invalidated = new Set<string>();
  let isStopped = true;
  let pausedNow: boolean | undefined;
  let diskPause: DiskPause | undefined;
  let connectionGeneration = 0;
  let active: ActiveJob | undefined;
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;
  let isWakeRequested = false;

  // Keeps one timer at most, as a new call replaces the pending one. During a tick only a request
  // without delay is remembered, and runTick turns it into an immediate next tick. Without that, a
  // wake-up arriving in the middle of a step would wait out the full interval.
  function schedule(waitMs = 0): void {
    if (isStopped) return;
    if (running) {
      isWakeRequested ||= waitMs === 0;
      return;
    }
    clearTimeout(timer);
    timer = setTimeout(() => {
      running = runTick();
    }, waitMs).unref();
  }

  async function runTick(): Promise<void> {
    isWakeRequested = false;
    const waitMs = await tick().catch(() => RETRY_MS);
    running = undefined;
    schedule(isWakeRequested ? 0 : waitMs);
  }

  /** Runs the job that is due and tells how long there is nothing to do afterwards. */
  async function tick(): Promise<number> {
    if (isStopped || (await isPaused())) return REFRESH_MS;
    const loadedGeneration = connectionGeneration;
    const accounts = (await servedAccounts()).filter((account) => !managedImapUnavailable(account));
    // The connection changed while the accounts were loading, so they may hold old access data.
    // Returning 0 loads them again at once.
    if (connectionGeneration !== loadedGeneration) return 0;
    planAccounts(accounts);

    const job = jobs.next();
    if (!job) return REFRESH_MS;
    const waitMs = job.dueAt - Date.now();
    if (waitMs > 0) return Math.min(waitMs, REFRESH_MS);

    const { generation } = job;
    const freeBytes = await archive.freeSpaceBytes();
    if (isStopped || pausedNow) return REFRESH_MS;
    const account = accounts.find(({ id }) => id === job.accountId);
    // Measuring the disk took time, in which the account may have been removed or the job woken. A
    // changed generation means that the choice of job is outdated, so the next tick chooses anew.
    if (!account || removedAccounts.has(account.id) || job.generation !== generation) return 0;
    const minFreeBytes = diskPause?.minFreeBytes ?? MIN_FREE_BYTES;
    if (freeBytes !== null && freeBytes < minFreeBytes) {
      diskPause = { ...diskPause, minFreeBytes, waitsForSpace: true };
      return RETRY_MS;
    }
    diskPause = undefined;
    return run(job, account);
  }

  // Runs one step and sets when the job is due again. Returning 0 lets the next tick pick
  // whichever job is due then; only a lack of disk space delays the whole loop.
  async function run(job: ArchiveJob, account: MailAccount): Promise<number> {
    const { generation, retriesFailures, wanted } = job;
    const cancellation = new AbortController();
    active = { job, cancellation };
    // Both requests are taken off the job before the step, so that those arriving meanwhile
    // collect separately and are not lost when it succeeds. If it fails, the wanted letters are
    // put back.
    job.retriesFailures = false;
    job.wanted = [];
    // If the job started at generation 3 and a wake-up raised it to 4, it becomes due at 0,
    // meaning at once, instead of in 60,000 ms.
    const nextAt = (waitMs: number) => (job.generation === generation ? Date.now() + waitMs : 0);
    try {
      const hasMore = await runStep(job, account, cancellation.signal, { retriesFailures, wanted });
      // An invalidation during the refresh has raised the generation. The list just read may then
      // be outdated, so the mark stays until another refresh.
      if (job.path === undefined && job.generation === generation) {
        invalidated.delete(account.id);
        job.refreshedAt = Date.now();
      }
      job.error = undefined;
      job.dueAt = nextAt(hasMore ? CONTINUE_MS : REFRESH_MS);
    } catch (error) {
      job.wanted.push(...wanted);
      const isCancelled = cancellation.signal.aborted;
      // A cancelled step says nothing about the disk, so its error is not examined. On a real
      // shortage the due time stays as it is, and the same job remains due after the pause.
      const requiredBytes = isCancelled ? undefined : missingSpace(error);
      if (requiredBytes !== undefined) {
        const minFreeBytes = Math.max(MIN_FREE_BYTES, requiredBytes);
        diskPause = { job, minFreeBytes, waitsForSpace: requiredBytes > 0 };
        job.retriesFailures ||= retriesFailures;
        return RETRY_MS;
      }
      if (!isCancelled) noteFailure(job, error);
      job.dueAt = nextAt(RETRY_MS);
    } finally {
      active = undefined;
    }
    return 0;
  }

  async function runStep(
    job: ArchiveJob,
    account: MailAccount,
    signal: AbortSignal,
    requests: Pick<ArchiveJob, 'retriesFailures' | 'wanted'>,
  ): Promise<boolean> {
    const { path } = job;
    if (path === undefined) {
      await refreshCatalog({ archive, mail, jobs, onChange }, account, signal);
      return false;
    }
    const onForeignCopy = () => makeCatalogDue(account.id);
    return scanFolder({ archive, mail, account, path, signal, ...requests, myTurn, onChange, onForeignCopy });
  }

  function noteFailure(job: ArchiveJob, error: unknown): void {
    job.error = describeError(error);
    // When it is the server or the password, the folder list fails as well and the other folders wait for it.
    if (job.path !== undefined) makeCatalogDue(job.accountId);
  }

  function makeCatalogDue(accountId: string): void {
    const catalog = jobs.catalog(accountId);
    if (catalog) catalog.dueAt = 0;
  }

  // Accounts missing from the list lose their jobs, including those that tick has filtered out as
  // unavailable.
  function planAccounts(accounts: readonly MailAccount[]): void {
    const listed = new Set(accounts.map(({ id }) => id));
    for (const accountId of jobs.accountIds()) {
      if (listed.has(accountId)) continue;
      invalidated.delete(accountId);
      jobs.removeAccount(accountId);
    }
    for (const accountId of listed) jobs.addAccount(accountId);
  }

  async function servedAccounts(): Promise<MailAccount[]> {
    return (await loadAccounts()).filter(({ id }) => !removedAccounts.has(id));
  }

  async function isPaused(): Promise<boolean> {
    return pausedNow ?? loadPaused();
  }

  function cancel(isMeant: (job: ArchiveJob) => boolean): void {
    if (!active || !isMeant(active.job)) return;
    active.cancellation.abort(new UserError('Загрузка почты прервана.', { code: 'ARCHIVE_CANCELLED' }));
  }

  // Makes the matching jobs due now. A running step normally finishes and is then repeated because
  // of its new generation; only an invalidation aborts it, and only if it scans a folder. An
  // explicit retry or invalidation of the job that ran out of space also lifts the disk pause.
  const wake: MailArchiveSync['wake'] = (accountId, path, { invalidate, retryFailures } = {}) => {
    const matching = jobs.matching(accountId, path);
    for (const job of matching) {
      job.generation += 1;
      job.dueAt = 0;
      job.retriesFailures ||= retryFailures === true;
      if (diskPause?.job === job && (retryFailures || invalidate)) diskPause = undefined;
    }
    if (invalidate) cancel((job) => job.path !== undefined && matching.includes(job));
    schedule();
  };

  return {
    start() {
      isStopped = false;
      schedule();
    },
    // The flag is set before waiting, so that the tick that is ending cannot set a new timer.
    async stop() {
      isStopped = true;
      clearTimeout(timer);
      cancel(() => true);
      await running;
    },
    wake,

    async status() {
      const [accounts, paused, usage] = await Promise.all([
        servedAccounts(),
        isPaused(),
        archive.storageUsage().catch(async () => ({ freeBytes: await archive.freeSpaceBytes() })),
      ]);
      const { freeBytes } = usage;
      const minFreeBytes = diskPause?.minFreeBytes ?? MIN_FREE_BYTES;
      const hasSpace = freeBytes !== null && freeBytes >= minFreeBytes;
      const diskLow = diskPause !== undefined || (freeBytes !== null && !hasSpace);
      // Once enough space is free again, asking for the status resumes the download without
      // waiting for the retry timer.
      if (!paused && diskPause?.waitsForSpace && hasSpace) schedule();
      return {
        enabled: true,
        running: active !== undefined && !paused && !diskLow,
        paused,
        diskLow,
        totalBytes: 'totalBytes' in usage ? usage.totalBytes : null,
        freeBytes,
        minFreeBytes,
        accounts: await Promise.all(
          accounts.map((account) => {
            const storedBytes = 'byAccount' in usage ? (usage.byAccount[account.id] ?? 0) : null;
            return archiveStatus({ archive, jobs, describeError }, account, storedBytes);
          }),
        ),
      };
    },

    async removeAccount(accountId) {
      removedAccounts.add(accountId);
      invalidated.delete(accountId);
      if (diskPause?.job?.accountId === accountId) diskPause = undefined;
      cancel((job) => job.accountId === accountId);
      // The aborted step must have ended before the copy is deleted, or it could still store
      // letters afterwards. The id stays in removedAccounts, so later ticks do not serve it
      // either.
      await running;
      jobs.removeAccount(accountId);
      await archive.removeAccount(accountId);
    },

    // From here on, the value given takes precedence over the stored setting.
    pauseChanged(paused) {
      pausedNow = paused;
      if (paused && active) {
        active.job.generation += 1;
        cancel(() => true);
      }
      wake();
    },

    invalidateFolderCatalog(accountId) {
      invalidated.add(accountId);
      wake(accountId, undefined, { invalidate: true });
      // The wake-up above spares a running folder list refresh, but that one may have read the
      // list before the change, so it is aborted too.
      cancel((job) => job.accountId === accountId && job.path === undefined);
    },
    isFolderCatalogInvalidated: (accountId) => invalidated.has(accountId),
    // A due time of 0 means that a refresh is requested or no job exists, so the list is not
    // fresh. Otherwise a refresh 90 seconds ago still counts, one 130 seconds ago does not.
    hasFreshFolderCatalog(accountId) {
      const { dueAt = 0, error, refreshedAt = 0 } = jobs.catalog(accountId) ?? {};
      const isDownloading = !isStopped && !pausedNow && !diskPause;
      const isRecent = dueAt > 0 && !error && Date.now() - refreshedAt <= FRESH_CATALOG_MS;
      return isDownloading && !invalidated.has(accountId) && isRecent;
    },

    downloadAgain({ accountId, folder, uid }) {
      jobs.folders(accountId).get(folder)?.wanted.push(uid);
      wake(accountId, folder);
    },
    // The new connection generation also reaches a tick that is still loading accounts and has no
    // active step to cancel. Clearing refreshedAt keeps the folder list from counting as fresh
    // until it is read over the new connection.
    connectionChanged(accountId) {
      connectionGeneration += 1;
      for (const job of jobs.matching(accountId)) {
        job.error = undefined;
        job.refreshedAt = undefined;
      }
      cancel((job) => job.accountId === accountId);
      wake(accountId);
    },
  };
}
