import type { MailAccount } from '../../../shared/accounts/account.ts';
import { UserError } from '../../../shared/user-error.ts';
import { isPauseOver } from '../../kit/pause-over.ts';
import type { MailProvider } from '../../mail/mail-provider.ts';
import { type MailArchive, MIN_FREE_BYTES } from '../store/mail-archive.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';
import { type ArchiveJob, ArchiveJobs } from './archive-jobs.ts';
import { archiveStatus, downloadStatus, type StoredCopy } from './archive-status.ts';
import { refreshCatalog } from './catalog-refresh.ts';
import { type DiskPause, missingSpace } from './disk-pause.ts';
import { type FolderStep, scanFolder } from './folder-scan.ts';
import { managedImapUnavailable, retainedImapArchiveProblem } from './retained-archive.ts';
import { createTicker } from './ticker.ts';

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

/** Steps that may still store what they have fetched while the next one asks the mail server. */
const MAX_STORING = 2;

type ActiveJob = {
  job: ArchiveJob;
  cancellation: AbortController;
  /** Never fails. */
  ended: Promise<void>;
};
export type MailArchiveSync = Required<MailArchiveWorker> & {
  /** The account's connection, or the sync session behind it, is another one now. */
  connectionChanged(accountId: string): void;
};

/**
 * Downloads every message of every folder in the background. It asks one thing at a time of the mail servers, so that
 * whatever the user asks for goes before it. What the last step has fetched is stored meanwhile.
 */
export function createMailArchiveSync(options: Options): MailArchiveSync {
  const { archive, mail, loadAccounts, describeError } = options;
  const { loadPaused = async () => false, onChange = () => {}, myTurn = async () => {} } = options;
  const jobs = new ArchiveJobs();
  const removedAccounts = new Set<string>();
  const invalidated = new Set<string>();
  const ticker = createTicker(tick, RETRY_MS);
  let pausedNow: boolean | undefined;
  let diskPause: DiskPause<ArchiveJob> | undefined;
  let connectionGeneration = 0;
  const active = new Set<ActiveJob>();

  /** Runs the job that is due and tells how long there is nothing to do afterwards. */
  async function tick(): Promise<number> {
    const knownPause = diskPause;
    if (ticker.isStopped() || (await isPaused())) return REFRESH_MS;
    const loadedGeneration = connectionGeneration;
    const accounts = (await servedAccounts()).filter((account) => !managedImapUnavailable(account));
    if (connectionGeneration !== loadedGeneration) return 0;
    planAccounts(accounts);

    const isIdle = (job: ArchiveJob) => ![...active].some((other) => other.job === job);
    const job = jobs.next(isIdle);
    const waitMs = job ? job.dueAt - performance.now() : REFRESH_MS;
    if (!job || waitMs > 0) {
      if (active.size === 0) return Math.min(waitMs, REFRESH_MS);
      // Its folder may have more to do.
      await Promise.race(activeEnds());
      return 0;
    }

    const { generation } = job;
    // The folder list decides which copies stay, so nothing of them may be on its way to the disk.
    if (job.path === undefined) await Promise.all(activeEnds());
    const freeBytes = await archive.freeSpaceBytes();
    if (ticker.isStopped() || pausedNow) return REFRESH_MS;
    const account = accounts.find(({ id }) => id === job.accountId);
    if (!account || removedAccounts.has(account.id) || job.generation !== generation) return 0;
    const minFreeBytes = diskPause?.minFreeBytes ?? MIN_FREE_BYTES;
    if (freeBytes !== null && freeBytes < minFreeBytes) {
      diskPause = { ...diskPause, minFreeBytes, waitForSpace: true };
      return RETRY_MS;
    }
    // A step that was being stored has run out of room meanwhile.
    if (diskPause && diskPause !== knownPause) return RETRY_MS;
    diskPause = undefined;
    await begin(job, account);
    return diskPause ? RETRY_MS : 0;
  }

  /** Settles when the job no longer needs the mail server and not too many others are being stored. */
  async function begin(job: ArchiveJob, account: MailAccount): Promise<void> {
    const cancellation = new AbortController();
    const fetched = Promise.withResolvers<void>();
    const ended = run(job, account, cancellation.signal, fetched.resolve).finally(() => active.delete(step));
    const step = { job, cancellation, ended };
    active.add(step);
    await Promise.race([fetched.promise, ended]);
    while (active.size > MAX_STORING) await Promise.race(activeEnds());
  }

  const activeEnds = (isMeant = (_job: ArchiveJob) => true) =>
    [...active].filter(({ job }) => isMeant(job)).map(({ ended }) => ended);

  async function run(
    job: ArchiveJob,
    account: MailAccount,
    signal: AbortSignal,
    onFetched: () => void,
  ): Promise<void> {
    const { generation, retriesFailures, wanted } = job;
    job.retriesFailures = false;
    job.wanted = [];
    let fetchedAt: number | undefined;
    const noteFetched = () => {
      fetchedAt = performance.now();
      onFetched();
    };
    // The pause between two steps of a folder is for its mail server, so what is still being stored is part of it.
    const nextAt = (waitMs: number) => {
      return job.generation === generation ? (fetchedAt ?? performance.now()) + waitMs : 0;
    };
    try {
      const requests = { retriesFailures, wanted, onFetched: noteFetched };
      const hasMore = await runStep(job, account, signal, requests);
      if (job.path === undefined && job.generation === generation) {
        invalidated.delete(account.id);
        job.refreshedAt = Date.now();
      }
      job.error = undefined;
      job.dueAt = nextAt(hasMore ? CONTINUE_MS : REFRESH_MS);
    } catch (error) {
      job.wanted.push(...wanted);
      const isCancelled = signal.aborted;
      const requiredBytes = isCancelled ? undefined : missingSpace(error);
      if (requiredBytes !== undefined) {
        const minFreeBytes = Math.max(MIN_FREE_BYTES, requiredBytes);
        diskPause = { job, minFreeBytes, waitForSpace: requiredBytes > 0 };
        job.retriesFailures ||= retriesFailures;
        ticker.schedule(RETRY_MS);
        return;
      }
      if (!isCancelled) noteFailure(job, error);
      job.dueAt = nextAt(RETRY_MS);
    }
  }

  async function runStep(
    job: ArchiveJob,
    account: MailAccount,
    signal: AbortSignal,
    requests: Pick<FolderStep, 'retriesFailures' | 'wanted' | 'onFetched'>,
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

  function planAccounts(accounts: readonly MailAccount[]): void {
    const listed = new Set(accounts.map(({ id }) => id));
    for (const accountId of jobs.accountIds()) {
      if (listed.has(accountId)) continue;
      invalidated.delete(accountId);
      jobs.removeAccount(accountId);
    }
    for (const accountId of listed) jobs.addAccount(accountId);
  }

  async function problemOf(account: MailAccount, { folders, downloaded }: StoredCopy) {
    const folderJobs = jobs.folders(account.id);
    return (
      (await retainedImapArchiveProblem(archive, account, folders, downloaded)) ??
      jobs.catalog(account.id)?.error ??
      folders.map(({ path }) => folderJobs.get(path)?.error).find((text) => text !== undefined)
    );
  }

  async function servedAccounts(): Promise<MailAccount[]> {
    return (await loadAccounts()).filter(({ id }) => !removedAccounts.has(id));
  }

  async function isPaused(): Promise<boolean> {
    return pausedNow ?? loadPaused();
  }

  function cancel(isMeant: (job: ArchiveJob) => boolean): void {
    for (const { job, cancellation } of active) {
      if (!isMeant(job)) continue;
      cancellation.abort(new UserError('Загрузка почты прервана.', { code: 'ARCHIVE_CANCELLED' }));
    }
  }

  const wake: MailArchiveSync['wake'] = (accountId, path, { invalidate, retryFailures } = {}) => {
    const matching = jobs.matching(accountId, path);
    for (const job of matching) {
      job.generation += 1;
      job.dueAt = 0;
      job.retriesFailures ||= retryFailures === true;
      if (diskPause?.job === job && (retryFailures || invalidate)) diskPause = undefined;
    }
    if (invalidate) cancel((job) => job.path !== undefined && matching.includes(job));
    ticker.schedule();
  };

  return {
    start: ticker.start,
    async stop() {
      ticker.stop();
      cancel(() => true);
      await ticker.settled();
      await Promise.all(activeEnds());
    },
    wake,

    async status() {
      const [accounts, isPausedNow] = await Promise.all([servedAccounts(), isPaused()]);
      return downloadStatus({
        ...{ archive, accounts, diskPause },
        isPaused: isPausedNow,
        isRunning: () => active.size > 0,
        resume: ticker.schedule,
        accountStatus: (account, storedBytes) =>
          archiveStatus({ archive, describeError, problemOf }, account, storedBytes),
      });
    },

    async removeAccount(accountId) {
      removedAccounts.add(accountId);
      invalidated.delete(accountId);
      if (diskPause?.job?.accountId === accountId) diskPause = undefined;
      const isOwn = (job: ArchiveJob) => job.accountId === accountId;
      cancel(isOwn);
      // The server of another mailbox may take its time.
      await Promise.all(activeEnds(isOwn));
      jobs.removeAccount(accountId);
      await archive.removeAccount(accountId);
    },

    pauseChanged(paused) {
      pausedNow = paused;
      if (paused) {
        for (const { job } of active) job.generation += 1;
        cancel(() => true);
      }
      wake();
    },

    invalidateFolderCatalog(accountId) {
      invalidated.add(accountId);
      wake(accountId, undefined, { invalidate: true });
      cancel((job) => job.accountId === accountId && job.path === undefined);
    },
    isFolderCatalogInvalidated: (accountId) => invalidated.has(accountId),
    hasFreshFolderCatalog(accountId) {
      const { dueAt = 0, error, refreshedAt = 0 } = jobs.catalog(accountId) ?? {};
      const isDownloading = !ticker.isStopped() && !pausedNow && !diskPause;
      const isRecent = dueAt > 0 && !error && !isPauseOver(refreshedAt + FRESH_CATALOG_MS, FRESH_CATALOG_MS);
      return isDownloading && !invalidated.has(accountId) && isRecent;
    },

    downloadAgain({ accountId, folder, uid }) {
      // Without the server there is no folder list yet, and the message must not be forgotten until there is one.
      if (jobs.catalog(accountId)) jobs.addFolders(accountId, [folder]);
      jobs.folders(accountId).get(folder)?.wanted.push(uid);
      wake(accountId, folder);
    },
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
