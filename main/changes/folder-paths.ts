import { isBelow, rebasePath } from '../../shared/mail/folder.ts';
import type { FolderChangePlan, FolderJob, MailMutationJob } from './mail-mutation.ts';
import { isPending } from './queued-jobs.ts';

/** Where applied jobs say that messages are which went with their folder. No folder has this path. */
export const DELETED_FOLDER = '';

/** The server's path of a folder as the page shows it; null when the server has none (yet or any more). */
export function listingPath(jobs: readonly MailMutationJob[], folder: string): string | null {
  let path = folder;
  for (const job of folderJobs(jobs).toReversed()) {
    const plan = job.folderChange;
    if (!isPending(job)) path = confirmedPath(job, path);
    else if (plan.previousPath === undefined && plan.path === path) return null;
    else if (plan.path === undefined && plan.previousPath === path) return null;
    else path = oldPathOf(job, path) ?? path;
  }
  return path;
}

/** The path that a folder of the server will have when every job is done; null when it is about to go. */
export function projectedPath(jobs: readonly MailMutationJob[], folder: string): string | null {
  let path = folder;
  for (const job of folderJobs(jobs)) {
    const newPath: string | null | undefined = isPending(job)
      ? newPathOf(job, path)
      : confirmedPath(job, path);
    if (newPath === null) return null;
    path = newPath ?? path;
  }
  return path;
}

/**
 * The present path of a folder that the page may still call by an older name, such as an open message of a folder
 * that was renamed since. A name that was given to another folder meanwhile means that folder.
 */
export function latestPath(jobs: readonly MailMutationJob[], folder: string): string {
  const changes = folderJobs(jobs);
  let path = folder;
  for (const [index, job] of changes.entries()) {
    path = confirmedPath(job, path);
    const newPath = newPathOf(job, path);
    if (newPath && !changes.slice(index + 1).some((later) => bringsPath(later, path))) path = newPath;
  }
  return path;
}

/**
 * Whether another folder has taken the path that an applied job freed. What a server lists under it since then is
 * not what the job changed.
 */
export function isReused(jobs: readonly MailMutationJob[], job: FolderJob, path: string): boolean {
  if (isPending(job)) return false;
  const laterJobs = folderJobs(jobs.slice(jobs.indexOf(job) + 1));
  return laterJobs.some((later) => !isPending(later) && bringsPath(later, path));
}

/** The folder changes of the jobs, to be applied to a list that may show them already. */
export function folderPlans(jobs: readonly MailMutationJob[]): FolderChangePlan[] {
  return folderJobs(jobs).map((job) => ({
    ...job.folderChange,
    renamedPaths: job.folderChange.renamedPaths.filter(
      ([previousPath]) => !isReused(jobs, job, previousPath),
    ),
  }));
}

/** Whether the job gave a folder this path. */
function bringsPath({ folderChange: plan }: FolderJob, path: string): boolean {
  if (plan.previousPath === undefined) return plan.path === path;
  return plan.renamedPaths.some(([, newPath]) => newPath === path);
}

/** The path that a folder has at the end, when it was called `folder` before `jobs`. */
export function pathAfter(jobs: readonly FolderJob[], folder: string): string {
  return jobs.reduce((path, job) => newPathOf(job, path) ?? path, folder);
}

/** Undefined when the job leaves the path alone, null when it deletes the folder. */
export function newPathOf({ folderChange: plan }: FolderJob, path: string): string | null | undefined {
  const pair = plan.renamedPaths.find(([previousPath]) => previousPath === path);
  if (pair) return pair[1];
  // Folders that were unknown when the change was planned go with the others.
  const { previousPath, path: newPath, delimiter } = plan;
  if (previousPath === undefined || newPath === undefined || !isBelow(path, previousPath, delimiter)) {
    return undefined;
  }
  return rebasePath(path, previousPath, newPath, delimiter);
}

/** Undefined when the job did not bring a folder to this path. */
export function oldPathOf({ folderChange: plan }: FolderJob, path: string): string | undefined {
  const pair = plan.renamedPaths.find(([, newPath]) => newPath === path);
  if (pair) return pair[0];
  const { previousPath, path: newPath, delimiter } = plan;
  if (previousPath === undefined || newPath === undefined || !isBelow(path, newPath, delimiter)) {
    return undefined;
  }
  return rebasePath(path, newPath, previousPath, delimiter);
}

export function folderJobs(jobs: readonly MailMutationJob[]): FolderJob[] {
  return jobs.filter((job) => job.folderChange !== undefined);
}

/** Follows a folder that the server put elsewhere than it was planned. */
export function confirmedFolder(jobs: readonly MailMutationJob[], folder: string): string {
  return folderJobs(jobs).reduce((path, job) => confirmedPath(job, path), folder);
}

function confirmedPath({ folderChange: plan }: FolderJob, path: string): string {
  const { provisionalPath, path: confirmed, delimiter } = plan;
  if (provisionalPath === undefined || confirmed === undefined) return path;
  return rebasePath(path, provisionalPath, confirmed, delimiter);
}
