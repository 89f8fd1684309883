import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { errorCode } from '../../shared/user-error.ts';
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
import { jobsOf, pruneJobs } from './queued-jobs.ts';
import { hasWork, type ReadyJob, readyJob } from './ready-job.ts';
import { findMovedMessages, followMovedMessages, type NewPlace } from './reminder-places.ts';
import { isFinal, postpone } from './retry.ts';
import { isFolderChangeDone, type ServerCheck } from './server-check.ts';
import { tellFailure } from './told-failure.ts';

export type JobDependencies = ProfileStore & {
  execute: ExecuteMutation;
  describeError: (error: unknown) => string;
  /** The account may no longer be as it was shown since a change was queued, and no failure says so. */
  changed: (accountId: string) => void;
  /** After the server has carried out a change of folders. */
  folderSettled: () => void;
  /** What a folder is called now that the server no longer has under this path; undefined when nobody knows. */
  renamedFolder?: (accountId: string, path: string) => Promise<string | undefined>;
  /** The live mail, to see whether a change arrived whose answer was lost. */
  server: ServerCheck;
};

type Outcome =
  { ready?: ReadyJob; result: MutationResult; found?: NewPlace[] } | { ready?: ReadyJob; error: unknown };

/** Carries out single jobs and records in the profile what became of them. */
export function createJobProcessor(
  dependencies: JobDependencies,
  catalogs: FolderCatalogs,
  signal: AbortSignal,
) {
  const { load, mutate, execute, describeError, changed, folderSettled, renamedFolder, server } =
    dependencies;
  /** Folder changes of this run of the program that have not reached the server yet. */
  const neverSent = new Set<string>();
  /** Mailboxes that had a change in this run of the program. Nobody knows whether the last run had begun their first one. */
  const begun = new Set<string>();
  /** Pending changes that the server was asked for, so that its listings may show them already. */
  const asked = new Set<string>();
  /** Outcomes that could not be written yet. Their jobs must not run again. */
  const unrecorded = new Map<string, Outcome>();

  const listeners = new Map<string, (end: JobEnd) => void>();

  async function process(account: MailAccount, job: MailMutationJob): Promise<void> {
    const outcome = unrecorded.get(job.id) ?? (await carryOut(account, job));
    // What was cut short runs again after the next start.
    if (signal.aborted && 'error' in outcome) return;
    if ('error' in outcome && (await followFolder(account, job, outcome.error))) return;
    unrecorded.set(job.id, outcome);
    await mutate((profile) => record(profile, account, job.id, outcome));
    unrecorded.delete(job.id);
    if ('error' in outcome && !isFinal(outcome.error, job.attempts)) return;
    neverSent.delete(job.id);
    asked.delete(job.id);
    const tellEnd = listeners.get(job.id);
    listeners.delete(job.id);
    tellEnd?.(
      'error' in outcome ? { error: describeError(outcome.error) } : { applied: outcome.result.applied },
    );
    if ('result' in outcome) await noteSuccess(account, job);
    // The server may have given a folder another path.
    if (job.folderChange || (job.unasked && 'error' in outcome)) changed(account.id);
  }

  /** A move into a folder that has got another name elsewhere runs anew, as a change that no server knows yet. */
  async function followFolder(account: MailAccount, job: MailMutationJob, error: unknown): Promise<boolean> {
    const path = job.operation === 'batchMessages' ? job.input.destination : undefined;
    if (path === undefined || errorCode(error) !== 'FOLDER_MISSING') return false;
    const known = new Set(catalogs.confirmed(await load(), account).map((folder) => folder.path));
    const destination = await renamedFolder?.(account.id, path).catch(() => undefined);
    // A folder that stood beside the old one is not its new name: the rule was only given another.
    if (destination === undefined || (known.has(path) && known.has(destination))) return false;
    const id = randomUUID();
    await mutate((profile) => {
      const stored = jobsOf(profile, account).find((entry) => entry.id === job.id);
      if (stored) Object.assign(stored, { id, input: { ...stored.input, destination } });
    });
    const tellEnd = listeners.get(job.id);
    listeners.delete(job.id);
    if (tellEnd) listeners.set(id, tellEnd);
    // Until then its rules look as if they named a folder that is gone.
    const folders = await server.listFolders(account).catch(() => undefined);
    if (folders) catalogs.remember(account, folders);
    changed(account.id);
    return true;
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
    let ready: ReadyJob | undefined;
    try {
      ready = await readyJob(await load(), account, job, server);
      if (!hasWork(ready)) return { ready, result: { applied: [] } };
      const mayBeDone = (job.attempts ?? 0) > 0 || !begun.has(account.id);
      begun.add(account.id);
      asked.add(job.id);
      const result = (await execute(account, { ...ready.job, mayBeDone }, signal)) ?? {};
      return { ready, result, found: await findReminded(account, ready, result) };
    } catch (error) {
      if (job.folderChange) return await afterFolderFailure(account, job, error);
      return { ...(ready && { ready }), error };
    }
  }

  /** A reminder that can't follow its message is no reason to repeat the move. */
  async function findReminded(account: MailAccount, ready: ReadyJob, result: MutationResult) {
    if (ready.job.messages === undefined) return [];
    const done = ready as ReadyJob<MessageJob>;
    return findMovedMessages(await load(), account, done, result, server).catch(() => []);
  }

  /**
   * A folder change whose answer was lost, by a crash or a broken connection, is refused when it is repeated. It has
   * not failed when the server has the folders as planned.
   */
  async function afterFolderFailure(account: MailAccount, job: FolderJob, error: unknown): Promise<Outcome> {
    const code = errorCode(error);
    // Only a failure of the changing command itself comes without a code.
    if (code === undefined) neverSent.delete(job.id);
    const mayBeDone = !neverSent.has(job.id) && (code === 'FOLDER_MISSING' || code === 'FOLDER_CONFLICT');
    if (!mayBeDone) return { error };
    try {
      return (await isFolderChangeDone(server, account, job.folderChange)) ? { result: {} } : { error };
    } catch (checkError) {
      return { error: checkError };
    }
  }

  function record(profile: ProfileDocument, account: MailAccount, id: string, outcome: Outcome): void {
    // The account may lead to another server by now. There the change has yet to run, whatever came of it here.
    const stored = jobsOf(profile, account).find((job) => job.id === id);
    if (!stored) return;
    const now = Date.now();
    if ('result' in outcome) recordSuccess(profile, account, stored, outcome, now);
    else if (isFinal(outcome.error, stored.attempts)) recordFailure(profile, account, stored, outcome, now);
    else postpone(stored, outcome.error, now);
    profile.mailMutations = pruneJobs(profile, now);
  }

  function recordSuccess(
    profile: ProfileDocument,
    account: MailAccount,
    stored: MailMutationJob,
    { ready, result, found = [] }: Extract<Outcome, { result: MutationResult }>,
    now: number,
  ): void {
    const jobs = profile.mailMutations ?? [];
    if (!stored.folderChange) {
      const done = ready as ReadyJob<MessageJob>;
      profile.mailMutations = afterApplied(jobs, stored, done, result, now);
      followMovedMessages(profile, account.id, done.job.input, [...(result.undo ?? []), ...found]);
      if (done.uids.includes('lost')) noteFailure(profile, stored, unknownPlace());
      return;
    }
    // Settings that name the folder go along in the same write.
    applyFolderToSettings(profile, account, stored.folderChange, result);
    confirmFolderChange(jobsOf(profile, account), stored, result.path);
    const folders = applyFolderChanges(catalogs.confirmed(profile, account), [stored.folderChange]);
    catalogs.store(profile, account, folders);
    stored.appliedAt = now;
  }

  function recordFailure(
    profile: ProfileDocument,
    account: MailAccount,
    stored: MailMutationJob,
    { ready, error }: { ready?: ReadyJob; error: unknown },
    now: number,
  ): void {
    const jobs = profile.mailMutations ?? [];
    if (stored.folderChange) {
      const mailboxJobs = jobsOf(profile, account);
      revertFolderChange(mailboxJobs, stored);
      // A folder that somebody else has created meanwhile takes the messages all the same.
      const exists = errorCode(error) === 'FOLDER_CONFLICT';
      const ended = exists ? new Set() : endedWithFolder(mailboxJobs, stored);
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
    willRun: (id: string) => neverSent.add(id),
    mayBeDone: ({ id, attempts = 0 }: MailMutationJob) => attempts > 0 || asked.has(id),
  };
}
