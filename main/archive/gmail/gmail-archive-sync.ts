/*
 * Keeps one job per planned account in memory and gives the shared download scheduler the
 * callbacks that pick, run and reschedule these jobs. A step gets a bundle of dependencies in
 * which the archive is wrapped with a check that the account still has the same connection and
 * mailbox. The step's result decides the pause: short while work remains, the refresh interval
 * once the copy is up to date, longer after repeated failures. Wake-ups and catalog invalidations
 * from outside reach the same jobs, and the `invalidated` set lasts until a catalog requested
 * afterwards has arrived.
 */
import { isManagedGmail, type MailAccount } from '../../../shared/accounts/account.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { mailboxIdentity } from '../../accounts/mailbox-identity.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import {
  CONTINUE_MS,
  createDownloadScheduler,
  type DownloadOptions,
  newDownloadJob,
  REFRESH_MS,
} from '../download/download-scheduler.ts';
import type { MailArchive } from '../store/mail-archive.ts';
import type { MailArchiveWorker } from '../store/mail-archive-worker.ts';
import type { GmailArchiveSource } from './archive-source.ts';
import { checkedArchive } from './checked-archive.ts';
import { runGmailStep } from './gmail-comparison.ts';
import { createGmailQuota } from './gmail-quota.ts';
import type { GmailArchiveJob, GmailStep } from './gmail-step.ts';

/**
 * One hour. It caps only the wait taken from an error's `retryAt`, so a far-off time can't stop
 * the mailbox for longer by itself.
 */
const LONGEST_LIMIT_MS = 3_600_000;

type Options = DownloadOptions & {
  mail: GmailArchiveSource;
  /** The quota units that the download may use per minute, for each mailbox. */
  unitsPerMinute?: number;
  /** An older copy of the same mailbox, made over IMAP. */
  formerCopy?: {
    lettersOf(account: MailAccount): GmailStep['find'];
    endIfReplaced(account: MailAccount): Promise<void>;
  };
};

/** Downloads the connected Gmail mailboxes in the background, in small steps for one mailbox at a time. */
export function createGmailArchiveSync(options: Options): MailArchiveWorker {
  const {
    archive,
    loadAccounts,
    describeError,
    onChange = () => {},
    myTurn = async () => {},
    formerCopy,
  } = options;
  const quota = createGmailQuota(options.mail, options.unitsPerMinute);
  const jobs = new Map<string, GmailArchiveJob>();
  const scheduler = createDownloadScheduler<GmailArchiveJob>({
    ...options,
    onChange,
    isReachable: isConnected,
    // The job with the earliest due time goes first. The copy keeps the map's order untouched, and
    // with no jobs the result is undefined.
    next: () => [...jobs.values()].sort((one, other) => one.dueAt - other.dueAt)[0],
    forget: (accountId) => jobs.delete(accountId),
    plan(accounts) {
      const listed = new Set(accounts.map(({ id }) => id));
      // Jobs of accounts that are still listed are kept as they are, so planning again doesn't
      // reset their due time or failure count.
      for (const id of jobs.keys()) if (!listed.has(id)) jobs.delete(id);
      for (const id of listed) {
        if (!jobs.has(id)) jobs.set(id, { ...newDownloadJob(id), isUnderWay: false, failures: 0 });
      }
    },
    async runStep(job, account, signal) {
      const wasResting = !job.isUnderWay;
      // Cleared before the step runs: if the step throws, the job must not keep counting as under
      // way in `status`.
      job.isUnderWay = false;
      job.isUnderWay = await runGmailStep(stepOf(job, account, signal)).catch((cause: unknown) => {
        if (errorCode(cause) !== 'GMAIL_API_RESPONSE') throw cause;
        // Only the text changes for the user. The code stays the same, so later checks by code
        // still work.
        throw new UserError('Gmail вернул неполные данные архива.', { code: 'GMAIL_API_RESPONSE', cause });
      });
      job.failures = 0;
      // Only after a pause, in which reminders find their letters in the older copy.
      if (wasResting && !job.isUnderWay) await formerCopy?.endIfReplaced(account).catch(() => {});
      // The quota's time is on the `performance.now()` clock, unlike `retryAt` below, which is
      // compared with `Date.now()`. The two must not be mixed.
      const restMs = quota.restUntil(account.id) - performance.now();
      return job.isUnderWay ? Math.max(CONTINUE_MS, restMs) : REFRESH_MS;
    },
    afterFailure(job, error, isCancelled) {
      // A cancelled step or a changed connection isn't a fault of the mailbox: it shows no error
      // and doesn't lengthen the next pause.
      if (!isCancelled && errorCode(error) !== 'GMAIL_ARCHIVE_CHANGED') {
        job.error = describeError(error);
        job.failures += 1;
        onChange();
      }
      // Gmail may return the time of the next allowed request.
      const { retryAt = 0 } = Object(error) as { retryAt?: number };
      // Without `retryAt` this is far below zero, so the pause on the next line wins.
      const limitMs = Math.min(retryAt - Date.now(), LONGEST_LIMIT_MS);
      // The pause doubles with each failure in a row: 1, 2, 4 and 8 times `REFRESH_MS`, then 16
      // times from the fifth on. With a count of 0, after a cancelled step, it is `REFRESH_MS`. A
      // longer wait asked for by Gmail takes precedence.
      return Math.max(limitMs, REFRESH_MS * 2 ** Math.min(4, Math.max(1, job.failures) - 1));
    },
    async problemOf({ id }, { states }) {
      const failed = states.flatMap((state) => state?.failed ?? []);
      // Letters over the size limit are recorded without `emailId`, other failures with it. One
      // failure that can be retried is therefore enough to hide this message.
      const areTooLarge = failed.length > 0 && failed.every(({ emailId }) => emailId === undefined);
      const problem = areTooLarge ? 'Некоторые письма Gmail превышают лимит локального архива.' : undefined;
      return jobs.get(id)?.error ?? problem;
    },
  });
  const { invalidated, cancel } = scheduler;

  function stepOf(job: GmailArchiveJob, account: MailAccount, signal: AbortSignal): GmailStep {
    /** Throws if the account's connection has changed. Stopping, pausing and removing are covered by `signal`. */
    async function check(): Promise<void> {
      // Checked again after the accounts are loaded, because the step may be cancelled during that
      // wait.
      signal.throwIfAborted();
      const current = (await loadAccounts()).find(({ id }) => id === account.id);
      signal.throwIfAborted();
      const isSame =
        current !== undefined &&
        isConnected(current) &&
        sameJson(current.cloudConnection, account.cloudConnection) &&
        mailboxIdentity(current) === mailboxIdentity(account);
      if (!isSame) throw new UserError('Подключение Gmail изменилось.', { code: 'GMAIL_ARCHIVE_CHANGED' });
    }
    return {
      account,
      job,
      signal,
      myTurn,
      onChange,
      archive: checkedArchive(archive, check),
      mail: quota.mail,
      find: formerCopy?.lettersOf(account),
      async getCatalog() {
        // Remembered before the request. If the generation moves while Gmail answers, the catalog
        // may be older than the change, so the invalidation mark stays and a later step requests
        // the catalog again.
        const { generation } = job;
        const catalog = await quota.mail.archiveCatalog(account, signal);
        // Must come before the mark is cleared: a catalog fetched over a replaced connection must
        // not count as fresh.
        await check();
        if (job.generation === generation) {
          job.refreshedAt = Date.now();
          invalidated.delete(account.id);
        }
        return catalog;
      },
      isCatalogInvalidated: () => invalidated.has(account.id),
    };
  }

  const wake: MailArchiveWorker['wake'] = (accountId, _path, how = {}) => {
    // Without an account id, all current jobs are meant.
    const woken = accountId === undefined ? [...jobs.keys()] : [accountId];
    scheduler.wake(
      woken.flatMap((id) => jobs.get(id) ?? []),
      how,
    );
    if (!how.invalidate) return;
    // The mark is set even for an account that has no job yet, so its first step finds it. It is
    // set before the running step is cancelled, so that the step that follows requests a new
    // catalog.
    for (const id of woken) invalidated.add(id);
    cancel((job) => woken.includes(job.accountId));
  };

  return {
    start: scheduler.start,
    stop: scheduler.stop,
    wake,
    status: () =>
      scheduler.status(
        // The download also pauses between two steps. It must not look finished then.
        () => [...jobs.values()].some(({ isUnderWay }) => isUnderWay),
        (account) => copyOf(archive, account),
      ),
    removeAccount: scheduler.removeAccount,
    pauseChanged(paused) {
      scheduler.pauseChanged(paused);
      wake();
    },

    invalidateFolderCatalog: (accountId) => wake(accountId, undefined, { invalidate: true }),
    isFolderCatalogInvalidated: (accountId) => invalidated.has(accountId),
    hasFreshFolderCatalog: (accountId) => scheduler.isFresh(accountId, jobs.get(accountId)),

    /** A comparison with Gmail's list finds the damaged letter, and downloads no stored ones again. */
    downloadAgain: ({ accountId }) => wake(accountId, undefined, { retryFailures: true }),
  };
}

/** Returns the archive without data of another mailbox that the account had before. */
function copyOf(archive: MailArchive, account: MailAccount): MailArchive {
  const mailboxId = mailboxIdentity(account);
  async function getFolders(accountId: string) {
    const folders = await archive.getFolders(accountId);
    return folders?.filter((folder) => folder.mailboxId === mailboxId) ?? null;
  }
  // Counts nothing unless at least one stored folder belongs to the current mailbox. Otherwise
  // letters of the previous mailbox would be reported as this one's.
  const count: MailArchive['count'] = async (accountId, ...rest) =>
    (await getFolders(accountId))?.length ? archive.count(accountId, ...rest) : 0;
  return { ...archive, getFolders, count };
}

const isConnected = (account: MailAccount) =>
  isManagedGmail(account) && account.cloudConnection?.status === 'connected';
