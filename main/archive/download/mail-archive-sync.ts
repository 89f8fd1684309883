import type { MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { SERVER_LIMIT } from '../../kit/mail-refusal.ts';
import type { MailAccess } from '../../mail/access/mail-access.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';
import { type ArchiveJob, ArchiveJobs } from './archive-jobs.ts';
import { refreshCatalog } from './catalog-refresh.ts';
import { createDailyTraffic } from './daily-traffic.ts';
import { missingSpace } from './disk-pause.ts';
import {
  CONTINUE_MS,
  createDownloadScheduler,
  type DownloadOptions,
  REFRESH_MS,
} from './download-scheduler.ts';
import { scanFolder } from './folder-scan.ts';
import { managedImapUnavailable, retainedImapArchiveProblem } from './retained-archive.ts';

type Options = DownloadOptions & {
  mail: Pick<MailAccess, 'listFolders' | 'withArchiveMailbox'>;
};
export type MailArchiveSync = Required<MailArchiveWorker> & {
  /** Called when the account's connection or sync session has changed. */
  connectionChanged(accountId: string): void;
};

/** Long, because the folder list reports changed folders earlier. */
const UNCHANGED_REST_MS = 30 * REFRESH_MS;
/** The pause after a server has refused because of too many requests. */
const LIMIT_REST_MS = 15 * REFRESH_MS;
const DAILY_LIMIT_REACHED =
  'Google ограничивает загрузку почты за сутки. Остальные письма загрузятся позже, а новые приходят как обычно.';

/** Downloads every message of every folder in the background. */
export function createMailArchiveSync(options: Options): MailArchiveSync {
  const { archive, mail, describeError, onChange = () => {}, myTurn = async () => {} } = options;
  const jobs = new ArchiveJobs();
  const allowanceOf = createDailyTraffic(archive);
  const scheduler = createDownloadScheduler<ArchiveJob>({
    ...options,
    onChange,
    runStep,
    isReachable: (account) => !managedImapUnavailable(account),
    next: () => jobs.next(),
    forget: (accountId) => jobs.removeAccount(accountId),
    plan(accounts) {
      const listed = new Set(accounts.map(({ id }) => id));
      for (const accountId of jobs.accountIds()) {
        if (listed.has(accountId)) continue;
        invalidated.delete(accountId);
        jobs.removeAccount(accountId);
      }
      for (const accountId of listed) jobs.addAccount(accountId);
    },
    afterFailure(job, error, isCancelled) {
      if (isCancelled) return REFRESH_MS;
      job.error = describeError(error);
      if (errorCode(error) === SERVER_LIMIT) {
        // The folder list waits too, because on some servers an early request restarts the pause.
        const catalog = jobs.catalog(job.accountId);
        if (catalog) Object.assign(catalog, { error: job.error, dueAt: performance.now() + LIMIT_REST_MS });
        return LIMIT_REST_MS;
      }
      // Reads the folder list next: if the server or the password is the cause, that fails too and the other folders wait.
      if (job.path !== undefined) makeCatalogDue(job.accountId);
      return REFRESH_MS;
    },
    async problemOf(account, { folders, states, downloaded }) {
      const folderJobs = jobs.folders(account.id);
      return (
        (await retainedImapArchiveProblem(archive, account, folders, downloaded)) ??
        jobs.catalog(account.id)?.error ??
        folders.map(({ path }) => folderJobs.get(path)?.error).find((text) => text !== undefined) ??
        (states.some((state) => state && state.backfillTo > 0) &&
        (await allowanceOf(account))?.isUsedUp('history')
          ? DAILY_LIMIT_REACHED
          : undefined)
      );
    },
  });
  const { invalidated, cancel } = scheduler;

  async function runStep(
    job: ArchiveJob,
    account: MailAccount,
    signal: AbortSignal,
    closing: AbortSignal,
  ): Promise<number> {
    const { path, generation, retriesFailures, wanted, listed, wasTouched = false } = job;
    job.wasTouched = false;
    job.retriesFailures = false;
    job.wanted = [];
    try {
      if (path === undefined) {
        await refreshCatalog({ archive, mail, jobs, onChange }, account, signal);
        if (job.generation === generation) {
          invalidated.delete(account.id);
          job.refreshedAt = Date.now();
        }
        return REFRESH_MS;
      }
      const allowance = await allowanceOf(account);
      let isForeign = false;
      const end = await scanFolder({
        archive,
        mail,
        account,
        path,
        signal,
        closing,
        retriesFailures,
        wanted,
        listed,
        wasTouched,
        myTurn,
        onChange,
        onForeignCopy() {
          isForeign = true;
          makeCatalogDue(account.id);
        },
        allowance,
      }).finally(() => allowance?.save());
      job.isWhole = end !== 'more' && !isForeign;
      const folderJobs = [...jobs.folders(account.id).values()];
      // A removed folder was usually renamed, and its new copy takes the letters from the old one. What can't be deleted
      // now is tried again after the next step.
      if (folderJobs.every(({ isWhole, error }) => isWhole || error !== undefined)) {
        await archive.removeUnlisted(account.id).catch(() => {});
      }
      if (end === 'unchanged') return UNCHANGED_REST_MS;
      return end === 'more' && !allowance?.isUsedUp('history') ? CONTINUE_MS : REFRESH_MS;
    } catch (error) {
      job.wanted.push(...wanted);
      job.wasTouched ||= wasTouched;
      if (!signal.aborted && missingSpace(error) !== undefined) job.retriesFailures ||= retriesFailures;
      throw error;
    }
  }

  function makeCatalogDue(accountId: string): void {
    const catalog = jobs.catalog(accountId);
    if (catalog) catalog.dueAt = 0;
  }

  const wake: MailArchiveSync['wake'] = (accountId, path, how = {}) => {
    const matching = jobs.matching(accountId, path);
    scheduler.wake(matching, how);
    if (!how.invalidate) return;
    if (path !== undefined) for (const job of matching) job.wasTouched = true;
    // A changed letter comes with nearly each click of the user, and servers count sign-ins.
    const atOnce = path === undefined;
    cancel((job) => job.path !== undefined && matching.includes(job), { atOnce });
  };

  return {
    start: scheduler.start,
    stop: scheduler.stop,
    wake,
    status: () => scheduler.status(),
    removeAccount: scheduler.removeAccount,
    pauseChanged(paused) {
      scheduler.pauseChanged(paused);
      wake();
    },

    invalidateFolderCatalog(accountId, change) {
      invalidated.add(accountId);
      jobs.addAccount(accountId);
      const catalog = jobs.catalog(accountId);
      if (catalog && change) catalog.changes = [...(catalog.changes ?? []), change];
      wake(accountId, undefined, { invalidate: true });
      cancel((job) => job.accountId === accountId && job.path === undefined);
    },
    isFolderCatalogInvalidated: (accountId) => invalidated.has(accountId),
    changesSinceCatalog: (accountId) => jobs.catalog(accountId)?.changes ?? [],
    hasFreshFolderCatalog(accountId) {
      const catalog = jobs.catalog(accountId);
      return catalog !== undefined && catalog.dueAt > 0 && scheduler.isFresh(accountId, catalog);
    },

    folderCatalogAskedAt: (accountId) => jobs.catalog(accountId)?.listedAt,

    downloadAgain({ accountId, folder, uid }) {
      // While the server can't be reached there is no folder list, so the folder's job is created here to keep the request.
      if (jobs.catalog(accountId)) jobs.addFolders(accountId, [folder]);
      jobs.folders(accountId).get(folder)?.wanted.push(uid);
      wake(accountId, folder);
    },
    connectionChanged(accountId) {
      scheduler.connectionChanged();
      for (const job of jobs.matching(accountId)) {
        job.error = undefined;
        job.refreshedAt = undefined;
      }
      cancel((job) => job.accountId === accountId);
      wake(accountId);
    },
  };
}
