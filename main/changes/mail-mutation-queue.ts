import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MailFolder } from '../../shared/mail/folder.ts';
import { messagePlace } from '../../shared/mail/message.ts';
import { changeIf } from '../profile/change-if.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { addJob, enqueueMessages } from './enqueue.ts';
import { createFolderCatalogs } from './folder-catalogs.ts';
import { applyFolderChanges, planFolderChange } from './folder-changes.ts';
import { pendingInboxDelta } from './folder-deltas.ts';
import { folderPlans, listingPath, projectedPath } from './folder-paths.ts';
import { createJobProcessor, type JobDependencies } from './job-processor.ts';
import { createJobRunner } from './job-runner.ts';
import type { MailMutationQueue, QueuedMessage } from './mail-mutation.ts';
import { createPlaceFinder, placeKey, unknownPlace } from './message-places.ts';
import { isProvisional } from './numbering.ts';
import { isPending, jobsOf, pendingJobs, shownJobs } from './queued-jobs.ts';

/**
 * Keeps every change in the profile until its server has it. `enqueue.ts` writes it down, `job-runner.ts` and
 * `job-processor.ts` bring it to the server, and `mail-projection.ts` shows it in listings from the first moment on.
 */
export function createMailMutationQueue(dependencies: JobDependencies): MailMutationQueue {
  const { load, mutate } = dependencies;
  const stopping = new AbortController();
  const catalogs = createFolderCatalogs();
  const processor = createJobProcessor(dependencies, catalogs, stopping.signal);
  const runner = createJobRunner({ load, mutate, run: processor.process });

  const jobsFor = (profile: ProfileDocument, account: MailAccount) =>
    shownJobs(profile, account, Date.now()).map((job) =>
      isPending(job) && processor.mayBeDone(job) ? { ...job, mayBeDone: true } : job,
    );
  function foldersFor(profile: ProfileDocument, account: MailAccount): MailFolder[] {
    const jobs = jobsFor(profile, account).filter((job) => !catalogs.isNewerThan(account, job));
    return applyFolderChanges(catalogs.confirmed(profile, account), folderPlans(jobs));
  }

  /** After a restart without the server, queued changes are shown on top of these. */
  function keepFolders(profile: ProfileDocument, account: MailAccount): void {
    catalogs.store(profile, account, catalogs.confirmed(profile, account));
  }

  return {
    jobsFor,
    foldersFor,
    rememberFolders: catalogs.remember,
    hasCatalog: catalogs.has,
    inboxUnread(profile, account, told, askedAt) {
      const jobs = jobsFor(profile, account);
      if (told === undefined && !jobs.some(isPending)) return null;
      // The server may have counted a change that was under way already, or not yet. So it is with one that the sync
      // service has accepted, until that says what became of it.
      const isAccepted = jobs.some((job) => isPending(job) && job.mayBeDone && !job.attempts);
      const isCertain = told !== undefined && !isAccepted && !runner.hasRunSince(account, askedAt);
      if (isCertain) catalogs.rememberInboxUnread(account, told);
      const count = isCertain ? told : (catalogs.inboxUnread(profile, account) ?? told);
      return count === undefined ? null : Math.max(0, count + pendingInboxDelta(jobs));
    },
    listingFolder: (profile, account, folder) => listingPath(jobsFor(profile, account), folder),
    projectedFolder: (profile, account, folder) => projectedPath(jobsFor(profile, account), folder),

    async queueMessages(account, operation, input, options) {
      const messages = await mutate((profile) => {
        keepFolders(profile, account);
        const { job, messages } = enqueueMessages(profile, account, operation, input, options);
        if (options.onEnd) processor.onEnd(job.id, options.onEnd);
        return messages;
      });
      runner.wake();
      return messages;
    },

    async noteFlags(account, place, changes) {
      const key = placeKey(place);
      const isAbout = ({ source }: QueuedMessage) => placeKey(source) === key;
      await changeIf(mutate, (profile) => {
        if (!jobsFor(profile, account).some((job) => job.changes && job.messages.some(isAbout))) return false;
        const input = { ...messagePlace(place), ...changes };
        const { job } = enqueueMessages(profile, account, 'updateFlags', input, { changes });
        job.appliedAt = Date.now();
        return true;
      });
    },

    async queueFolder(account, operation, input, validate) {
      const plan = await mutate((profile) => {
        const plan = planFolderChange(foldersFor(profile, account), operation, input);
        validate?.(profile, plan);
        if (plan.previousPath === undefined || plan.renamedPaths.length > 0) {
          keepFolders(profile, account);
          processor.willRun(addJob(profile, account, { operation, input, folderChange: plan }).id);
        }
        return plan;
      });
      runner.wake();
      return plan.path === undefined ? {} : { path: plan.path };
    },

    resolveReference(profile, account, ref) {
      const place = createPlaceFinder(jobsOf(profile, account))(messagePlace(ref));
      if (isProvisional(place)) throw unknownPlace();
      return { accountId: account.id, ...place };
    },

    wake: runner.wake,
    serverAnswered: (account) => runner.retry(account.id),

    status(profile) {
      const { accountId, count: failed = 0, error } = profile.mailMutationFailure ?? {};
      const failure = accountId !== undefined && error !== undefined ? { accountId, error } : {};
      const { count, first } = pendingJobs(profile);
      const waiting = first.map(({ account }) => account.id);
      return { pending: count, ...(count > 0 && { waitingAccounts: waiting }), failed, ...failure };
    },

    async stop() {
      stopping.abort();
      await runner.stop();
    },
  };
}
