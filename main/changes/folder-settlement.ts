import { isBelow, rebasePath } from '../../shared/mail/folder.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import { DELETED_FOLDER, newPathOf } from './folder-paths.ts';
import type { FolderJob, MailMutationJob } from './mail-mutation.ts';

type Rebase = <Value>(value: Value) => Value;

/**
 * Records that the server has changed the folder, perhaps under another path than planned. Later jobs get the actual
 * path. Earlier jobs are updated too, because applied jobs always use the server's current paths. `jobs` are those of
 * the mailbox, oldest first.
 */
export function confirmFolderChange(
  jobs: readonly MailMutationJob[],
  settled: FolderJob,
  path: string | undefined,
): void {
  const plan = settled.folderChange;
  const planned = plan.path;
  const earlier = jobs.slice(0, jobs.indexOf(settled));
  if (planned !== undefined && path !== undefined && path !== planned) {
    const rebase = rebaseTo(planned, path, plan.delimiter);
    rebasePlan(settled, rebase);
    rebaseLaterJobs(jobs, settled, planned, rebase);
    plan.provisionalPath = planned;
  }
  for (const { source, target, real } of earlier.flatMap((job) => job.messages ?? [])) {
    for (const place of [source, target, real]) if (place) place.folder = folderAfter(settled, place.folder);
  }
}

function folderAfter(settled: FolderJob, folder: string): string {
  const path = newPathOf(settled, folder);
  return path === null ? DELETED_FOLDER : (path ?? folder);
}

/** Records that the server refused to rename or move the folder. Later jobs that use the new path get the old one. */
export function revertFolderChange(jobs: readonly MailMutationJob[], refused: FolderJob): void {
  const { previousPath, path, delimiter } = refused.folderChange;
  if (previousPath === undefined || path === undefined) return;
  rebaseLaterJobs(jobs, refused, path, rebaseTo(path, previousPath, delimiter));
}

/**
 * Returns the later jobs that can't run because the server refused to create their folder: those that would move
 * messages or folders into it. Other changes of the same messages remain and get the messages' actual places. `jobs`
 * are those of the mailbox, oldest first.
 */
export function endedWithFolder(jobs: readonly MailMutationJob[], refused: FolderJob): Set<MailMutationJob> {
  const ended = new Set<MailMutationJob>();
  const { path: missing, previousPath, delimiter } = refused.folderChange;
  if (missing === undefined || previousPath !== undefined) return ended;
  const isMissing = (path: string | undefined) =>
    path !== undefined && (path === missing || isBelow(path, missing, delimiter));
  /** The actual places of messages that should have moved there, by the UID of their planned place. */
  const places = new Map<number, MessagePlace>();

  for (const job of jobs.slice(jobs.indexOf(refused) + 1)) {
    if (job.folderChange) {
      const { path, previousPath } = job.folderChange;
      // From here on, another folder has this name.
      if (path === missing && !isMissing(previousPath)) return ended;
      if (!isMissing(path) && !isMissing(previousPath)) continue;
      revertFolderChange(jobs, job);
      ended.add(job);
      continue;
    }
    for (const message of job.messages) {
      const { source, target } = message;
      if (isMissing(source.folder)) message.source = places.get(source.uid) ?? source;
      if (!target || !isMissing(target.folder)) continue;
      places.set(target.uid, message.source);
      ended.add(job);
    }
  }
  return ended;
}

function rebaseTo(from: string, to: string, delimiter: string): Rebase {
  return <Value>(value: Value) => rebasePath(value, from, to, delimiter) as Value;
}

function rebaseLaterJobs(
  jobs: readonly MailMutationJob[],
  settled: FolderJob,
  planned: string,
  rebase: Rebase,
): void {
  for (const job of jobs.slice(jobs.indexOf(settled) + 1)) {
    const leavesPath = job.folderChange !== undefined && newPathOf(job, planned) !== undefined;
    rebaseInput(job, rebase);
    rebasePlan(job, rebase);
    for (const { source, target } of job.messages ?? []) {
      source.folder = rebase(source.folder);
      if (target) target.folder = rebase(target.folder);
    }
    // From here on, the path refers to another folder.
    if (leavesPath) return;
  }
}

function rebaseInput(job: MailMutationJob, rebase: Rebase): void {
  const input: Record<string, unknown> = job.input;
  for (const key of ['path', 'parentPath', 'folder', 'destination']) {
    if (input[key] !== undefined) input[key] = rebase(input[key]);
  }
}

function rebasePlan({ folderChange: plan }: MailMutationJob, rebase: Rebase): void {
  if (!plan) return;
  if (plan.path !== undefined) plan.path = rebase(plan.path);
  if (plan.previousPath !== undefined) plan.previousPath = rebase(plan.previousPath);
  if (plan.entry) {
    plan.entry.path = rebase(plan.entry.path);
    if (plan.entry.parentPath !== undefined) plan.entry.parentPath = rebase(plan.entry.parentPath);
  }
  plan.renamedPaths = plan.renamedPaths.map(([previousPath, path]) => [rebase(previousPath), rebase(path)]);
}
