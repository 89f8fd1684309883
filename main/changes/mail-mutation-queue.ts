import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailMutationStatus } from '../../shared/bridge/state-snapshot.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { type MessagePlace, messagePlace } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { addJob, enqueueMessages } from './enqueue.ts';
import { createFolderCatalogs } from './folder-catalogs.ts';
import { applyFolderChanges, planFolderChange } from './folder-changes.ts';
import { pendingInboxDelta } from './folder-deltas.ts';
import { folderPlans, latestPath, listingPath, projectedPath } from './folder-paths.ts';
import { createJobProcessor, type JobDependencies } from './job-processor.ts';
import { createJobRunner } from './job-runner.ts';
import type {
  FolderChangePlan,
  FolderInputs,
  FolderOperation,
  MailMutationJob,
  MessageInputs,
  MessageJobOptions,
  MessageOperation,
  QueuedMessage,
} from './mail-mutation.ts';
import { createPlaceFinder, unknownPlace } from './message-places.ts';
import { isProvisional } from './numbering.ts';
import { isPending, jobsOf, pendingJobs, shownJobs } from './queued-jobs.ts';

export type MailMutationQueue = ReturnType<typeof createMailMutationQueue>;

/**
 * The queue for all changes to mailboxes. A change stays in the profile until the server has carried it out.
 * `enqueue.ts` stores it, `job-runner.ts` and `job-processor.ts` send it to the server, and `mail-projection.ts`
 * shows it in listings at once.
 */
export function createMailMutationQueue(dependencies: JobDependencies) {
  const { load, mutate } = dependencies;
  const stopping = new AbortController();
  const catalogs = createFolderCatalogs();
  const processor = createJobProcessor(dependencies, catalogs, stopping.signal);
  const runner = createJobRunner({ load, mutate, run: processor.process });

  /** Returns the account's jobs that listings must still apply, oldest first. */
  const jobsFor = (profile: ProfileDocument, account: MailAccount): MailMutationJob[] =>
    shownJobs(profile, account, Date.now()).map((job) =>
      isPending(job) && processor.mayBeDone(job) ? { ...job, mayBeDone: true } : job,
    );
  /** Returns the last confirmed folders with all queued changes applied. */
  function foldersFor(profile: ProfileDocument, account: MailAccount): MailFolder[] {
    const jobs = jobsFor(profile, account).filter((job) => !catalogs.isNewerThan(account, job));
    return applyFolderChanges(catalogs.confirmed(profile, account), folderPlans(jobs));
  }

  /** Returns a function that translates folder names known to the page; see `latestPath`. */
  function latestIn(profile: ProfileDocument, account: MailAccount): (folder: string) => string {
    const [jobs, folders] = [jobsOf(profile, account), foldersFor(profile, account)];
    return (folder) => latestPath(jobs, folders, folder);
  }

  /** Stores the folders, so that queued changes can be shown after a restart without the server. */
  function keepFolders(profile: ProfileDocument, account: MailAccount): void {
    catalogs.store(profile, account, catalogs.confirmed(profile, account));
  }

  return {
    jobsFor,
    foldersFor,
    rememberFolders: catalogs.remember,
    hasCatalog: catalogs.has,
    /**
     * Returns the inbox's unread count after all queued changes. `told` is the server's count, requested at `askedAt`
     * (by `performance.now()`). Without it, the result is null if nothing is queued or known.
     */
    inboxUnread(
      profile: ProfileDocument,
      account: MailAccount,
      told: number | undefined,
      askedAt: number,
    ): number | null {
      const jobs = jobsFor(profile, account);
      if (told === undefined && !jobs.some(isPending)) return null;
      // It is unknown whether the server's count includes a change that was running at the time. The same applies to
      // a change that the sync service has accepted but not finished.
      const isAccepted = jobs.some((job) => isPending(job) && job.mayBeDone && !job.attempts);
      const isCertain = told !== undefined && !isAccepted && !runner.hasRunSince(account, askedAt);
      if (isCertain) catalogs.rememberInboxUnread(account, told);
      const count = isCertain ? told : (catalogs.inboxUnread(profile, account) ?? told);
      return count === undefined ? null : Math.max(0, count + pendingInboxDelta(jobs));
    },
    /** Returns the server's path of a shown folder; null if the server doesn't have it yet or any more. */
    listingFolder: (profile: ProfileDocument, account: MailAccount, folder: string) =>
      listingPath(jobsFor(profile, account), folder),
    /** Returns the path that a folder of the server will have; null if it will be deleted. */
    projectedFolder: (profile: ProfileDocument, account: MailAccount, folder: string) =>
      projectedPath(jobsFor(profile, account), folder),

    async queueMessages<Operation extends MessageOperation>(
      account: MailAccount,
      operation: Operation,
      input: MessageInputs[Operation],
      options: MessageJobOptions,
    ): Promise<QueuedMessage[]> {
      const messages = await mutate((profile) => {
        keepFolders(profile, account);
        const { job, messages } = enqueueMessages(
          profile,
          account,
          latestIn(profile, account),
          operation,
          input,
          options,
        );
        if (options.onEnd) processor.onEnd(job.id, options.onEnd);
        return messages;
      });
      runner.wake();
      return messages;
    },

    /** `validate` may throw to refuse the planned change. It runs in the same write that queues the change. */
    async queueFolder<Operation extends FolderOperation>(
      account: MailAccount,
      operation: Operation,
      input: FolderInputs[Operation],
      validate?: (profile: ProfileDocument, plan: FolderChangePlan) => void,
    ): Promise<{ path?: string }> {
      const plan = await mutate((profile) => {
        const plan = planFolderChange(foldersFor(profile, account), operation, input);
        validate?.(profile, plan);
        if (plan.previousPath === undefined || plan.renamedPaths.length > 0) {
          keepFolders(profile, account);
          addJob(profile, account, { operation, input, folderChange: plan });
        }
        return plan;
      });
      runner.wake();
      return plan.path === undefined ? {} : { path: plan.path };
    },

    /** Returns the current place on the server of a message shown in a listing. */
    placeOnServer(profile: ProfileDocument, account: MailAccount, shown: MessagePlace): MessagePlace {
      const place = createPlaceFinder(
        jobsOf(profile, account),
        latestIn(profile, account),
      )(messagePlace(shown));
      if (isProvisional(place)) throw unknownPlace();
      return place;
    },

    wake: runner.wake,
    serverAnswered: (account: MailAccount) => runner.retry(account.id),

    status(profile: ProfileDocument): MailMutationStatus {
      const { accountId, count: failed = 0, error } = profile.mailMutationFailure ?? {};
      const failure = accountId !== undefined && error !== undefined ? { accountId, error } : {};
      const { count, accounts } = pendingJobs(profile);
      const waiting = accounts.map(({ id }) => id);
      return { pending: count, ...(count > 0 && { waitingAccounts: waiting }), failed, ...failure };
    },

    /** Resolves when running jobs have ended. Afterwards, no job runs and no result is recorded. */
    async stop(): Promise<void> {
      stopping.abort();
      await runner.stop();
    },
  };
}
