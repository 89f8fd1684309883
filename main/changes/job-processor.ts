import type { MailAccount } from '../../shared/accounts/account.ts';
import { untilAborted } from '../../shared/until-aborted.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { Copying } from '../mail/access/mail-access.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import type { FolderCatalogs } from './folder-catalogs.ts';
import { applyFolderChanges } from './folder-changes.ts';
import { pendingInboxDelta } from './folder-deltas.ts';
import { applyFolderToSettings } from './folder-settings.ts';
import { confirmFolderChange, endedWithFolder, revertFolderChange } from './folder-settlement.ts';
import type {
  ExecuteMutation,
  FolderJob,
  JobEnd,
  MailMutationJob,
  MessageJob,
  MutationResult,
} from './mail-mutation.ts';
import { unknownPlace } from './message-places.ts';
import { afterApplied, afterRefused } from './message-settlement.ts';
import { withFoundPlaces } from './moved-places.ts';
import { jobsOf, pruneJobs } from './queued-jobs.ts';
import { hasWork, type ReadyJob, readyJob } from './ready-job.ts';
import { followMovedMessages } from './reminder-places.ts';
import { judge, postpone, type Verdict } from './retry.ts';
import { isFolderChangeDone, type ServerCheck } from './server-check.ts';
import { tellFailure } from './told-failure.ts';

export type JobDependencies = ProfileStore & {
  execute: ExecuteMutation;
  describeError: (error: unknown) => string;
  /** Called when the account may differ from what was shown after queuing a change, and no error message says so. */
  changed: (accountId: string) => void;
  /** Called after the server has carried out a folder change. */
  folderSettled: () => void;
  /** The live mail, to check whether a change was carried out although its answer was lost. */
  server: ServerCheck;
  /** Fails if the account can't be used at present, for example without a connection or after a refused sign-in. */
  requireAnswer: (account: MailAccount) => Promise<unknown>;
};

type Success = { ready?: ReadyJob; result: MutationResult };
type Failure = { ready?: ReadyJob; error: unknown };
type Outcome = Success | (Failure & { verdict: Verdict });

/** Carries out single jobs and records their results in the profile. */
export function createJobProcessor(
  dependencies: JobDependencies,
  catalogs: FolderCatalogs,
  signal: AbortSignal,
) {
  const { load, mutate, execute, describeError, changed, folderSettled, server, requireAnswer } =
    dependencies;
  /** Pending changes already sent to the server. Its listings may include them. */
  const asked = new Set<string>();
  /** Results that couldn't be stored yet. Their jobs must not run again. */
  const unrecorded = new Map<string, Outcome>();

  const listeners = new Map<string, (end: JobEnd) => void>();

  async function process(account: MailAccount, job: MailMutationJob): Promise<void> {
    const outcome = unrecorded.get(job.id) ?? (await carryOut(account, job));
    // An interrupted job runs again after the next start.
    if (signal.aborted && 'error' in outcome) return;
    unrecorded.set(job.id, outcome);
    await mutate((profile) => record(profile, account, job.id, outcome));
    unrecorded.delete(job.id);
    if ('error' in outcome && outcome.verdict !== 'refused') return;
    asked.delete(job.id);
    const tellEnd = listeners.get(job.id);
    listeners.delete(job.id);
    tellEnd?.(
      'error' in outcome ? { error: describeError(outcome.error) } : { applied: outcome.result.applied },
    );
    if ('result' in outcome) await noteSuccess(account, job);
    // The server may have given the folder another path.
    if (job.folderChange || (job.unasked && 'error' in outcome)) changed(account.id);
  }

  async function noteSuccess(account: MailAccount, job: MailMutationJob): Promise<void> {
    const profile = await load();
    const unread = catalogs.inboxUnread(profile, account);
    if (unread !== undefined) catalogs.rememberInboxUnread(account, unread + pendingInboxDelta([job]));
    if (!job.folderChange) return;
    catalogs.recall(profile, account);
    folderSettled();
  }

  async function carryOut(account: MailAccount, job: MailMutationJob): Promise<Outcome> {
    const outcome = await attempt(account, job);
    if (!('error' in outcome)) return outcome;
    const isServed = () =>
      untilAborted(requireAnswer(account), signal).then(
        () => true,
        () => false,
      );
    return { ...outcome, verdict: await judge(job, outcome.error, isServed) };
  }

  async function attempt(account: MailAccount, job: MailMutationJob): Promise<Success | Failure> {
    let ready: ReadyJob | undefined;
    try {
      ready = readyJob(await load(), account, job);
      if (!hasWork(ready)) return { ready, result: { applied: [] } };
      asked.add(job.id);
      const noteCopying = (copying: Copying) =>
        mutate((profile) => {
          const stored = jobsOf(profile, account).find(({ id }) => id === job.id);
          if (stored) stored.copying = copying;
        });
      const result = (await execute(account, { ...ready.job, noteCopying }, signal)) ?? {};
      if (ready.job.messages === undefined) return { ready, result };
      const moved = ready as ReadyJob<MessageJob>;
      return { ready, result: await withFoundPlaces(server, account, moved, result) };
    } catch (error) {
      if (job.folderChange) return await afterFolderFailure(account, job, error);
      return { ...(ready && { ready }), error };
    }
  }

  /**
   * The server refuses a folder change that was already made: by an earlier attempt whose answer was lost, or on another
   * device. Either way the change has succeeded if the server has the planned folders.
   */
  async function afterFolderFailure(
    account: MailAccount,
    job: FolderJob,
    error: unknown,
  ): Promise<Success | Failure> {
    if (!['FOLDER_MISSING', 'FOLDER_CONFLICT'].includes(errorCode(error) ?? '')) return { error };
    try {
      return (await isFolderChangeDone(server, account, job.folderChange)) ? { result: {} } : { error };
    } catch (checkError) {
      return { error: checkError };
    }
  }

  function record(profile: ProfileDocument, account: MailAccount, id: string, outcome: Outcome): void {
    // If the account uses another server now, the job has a new binding and isn't found. It still has to run there.
    const stored = jobsOf(profile, account).find((job) => job.id === id);
    if (!stored) return;
    const now = Date.now();
    if ('result' in outcome) recordSuccess(profile, account, stored, outcome);
    else if (outcome.verdict === 'refused') recordFailure(profile, account, stored, outcome, now);
    else postpone(stored, outcome.error, outcome.verdict === 'held up', now);
    profile.mailMutations = pruneJobs(profile, now);
  }

  function recordSuccess(
    profile: ProfileDocument,
    account: MailAccount,
    stored: MailMutationJob,
    { ready, result }: Success,
  ): void {
    const jobs = profile.mailMutations ?? [];
    const { carriedOutAt = Date.now() } = result;
    if (!stored.folderChange) {
      const done = ready as ReadyJob<MessageJob>;
      profile.mailMutations = afterApplied(jobs, stored, done, result, carriedOutAt);
      followMovedMessages(profile, account.id, done.job.input, result.undo ?? []);
      if (done.uids.includes('lost')) noteFailure(profile, stored, unknownPlace());
      return;
    }
    // Settings that refer to the folder are updated in the same write.
    applyFolderToSettings(profile, account, stored.folderChange, result);
    confirmFolderChange(jobsOf(profile, account), stored, result.path);
    const folders = applyFolderChanges(catalogs.confirmed(profile, account), [stored.folderChange]);
    catalogs.store(profile, account, folders);
    stored.appliedAt = carriedOutAt;
  }

  function recordFailure(
    profile: ProfileDocument,
    account: MailAccount,
    stored: MailMutationJob,
    { ready, error }: Failure,
    now: number,
  ): void {
    const jobs = profile.mailMutations ?? [];
    if (stored.folderChange) {
      const mailboxJobs = jobsOf(profile, account);
      revertFolderChange(mailboxJobs, stored);
      const ended = endedWithFolder(mailboxJobs, stored);
      profile.mailMutations = jobs.filter((job) => job !== stored && !ended.has(job));
    } else {
      profile.mailMutations = afterRefused(jobs, stored, ready as ReadyJob<MessageJob> | undefined, now);
    }
    noteFailure(profile, stored, error);
  }

  function noteFailure(profile: ProfileDocument, job: MailMutationJob, error: unknown): void {
    if (!job.unasked) tellFailure(profile, job.accountId, describeError(error));
  }

  return {
    process,
    onEnd: (id: string, listener: (end: JobEnd) => void) => void listeners.set(id, listener),
    mayBeDone: ({ id, attempts = 0 }: MailMutationJob) => attempts > 0 || asked.has(id),
  };
}
