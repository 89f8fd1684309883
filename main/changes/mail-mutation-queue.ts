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

  const jobsFor = (document: ProfileDocument, account: MailAccount) =>
    shownJobs(document, account, Date.now()).map((job) =>
      isPending(job) && processor.mayBeDone(job) ? { ...job, mayBeDone: true } : job,
    );
  function foldersFor(document: ProfileDocument, account: MailAccount): MailFolder[] {
    const jobs = jobsFor(document, account).filter((job) => !catalogs.isNewerThan(account, job));
    return applyFolderChanges(catalogs.confirmed(document, account), folderPlans(jobs));
  }

  /** After a restart without the server, queued changes are shown on top of these. */
  function keepFolders(document: ProfileDocument, account: MailAccount): void {
    catalogs.store(document, account, catalogs.confirmed(document, account));
  }

  return {
    jobsFor,
    foldersFor,
    rememberFolders: catalogs.remember,
    hasCatalog: catalogs.has,
    inboxUnread(document, account, told, askedAt) {
      const jobs = jobsFor(document, account);
      if (told === undefined && !jobs.some(isPending)) return null;
      // The server may have counted a change that was under way already, or not yet. So it is with one that the sync
      // service has accepted, until that says what became of it.
      const isAccepted = jobs.some((job) => isPending(job) && job.mayBeDone && !job.attempts);
      const isCertain = told !== undefined && !isAccepted && !runner.hasRunSince(account, askedAt);
      if (isCertain) catalogs.rememberInboxUnread(account, told);
      const count = isCertain ? told : (catalogs.inboxUnread(document, account) ?? told);
      return count === undefined ? null : Math.max(0, count + pendingInboxDelta(jobs));
    },
    listingFolder: (document, account, folder) => listingPath(jobsFor(document, account), folder),
    projectedFolder: (document, account, folder) => projectedPath(jobsFor(document, account), folder),

    async queueMessages(account, operation, input, options) {
      const messages = await mutate((document) => {
        keepFolders(document, account);
        const { job, messages } = enqueueMessages(document, account, operation, input, options);
        if (options.onEnd) processor.onEnd(job.id, options.onEnd);
        return messages;
      });
      runner.wake();
      return messages;
    },

    async noteFlags(account, place, changes) {
      const key = placeKey(place);
      const isAbout = ({ source }: QueuedMessage) => placeKey(source) === key;
      await changeIf(mutate, (document) => {
        if (!jobsFor(document, account).some((job) => job.changes && job.messages.some(isAbout)))
          return false;
        const input = { ...messagePlace(place), ...changes };
        const { job } = enqueueMessages(document, account, 'updateFlags', input, { changes });
        job.appliedAt = Date.now();
        return true;
      });
    },

    async queueFolder(account, operation, input, validate) {
      const plan = await mutate((document) => {
        const plan = planFolderChange(foldersFor(document, account), operation, input);
        validate?.(document, plan);
        if (plan.previousPath === undefined || plan.renamedPaths.length > 0) {
          keepFolders(document, account);
          processor.willRun(addJob(document, account, { operation, input, folderChange: plan }).id);
        }
        return plan;
      });
      runner.wake();
      return plan.path === undefined ? {} : { path: plan.path };
    },

    resolveReference(document, account, ref) {
      const place = createPlaceFinder(jobsOf(document, account))(messagePlace(ref));
      if (isProvisional(place)) throw unknownPlace();
      return { accountId: account.id, ...place };
    },

    wake: runner.wake,
    serverAnswered: (account) => runner.retry(account.id),

    status(document) {
      const { accountId, count: failed = 0, error } = document.mailMutationFailure ?? {};
      const failure = accountId !== undefined && error !== undefined ? { accountId, error } : {};
      const { count, first } = pendingJobs(document);
      const waiting = first.map(({ account }) => account.id);
      return { pending: count, ...(count > 0 && { waitingAccounts: waiting }), failed, ...failure };
    },

    async stop() {
      stopping.abort();
      await runner.stop();
    },
  };
}
