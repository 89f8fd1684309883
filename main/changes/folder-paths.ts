import { isBelow, type MailFolder, rebasePath, samePath } from '../../shared/mail/folder.ts';
import type { FolderChangePlan, FolderJob, MailMutationJob } from './mail-mutation.ts';
import { isPending } from './queued-jobs.ts';

/** The folder of messages that were deleted together with their folder. No real folder has this path. */
export const DELETED_FOLDER = '';

/** Returns the server's path of a shown folder; null if the server doesn't have it yet or any more. */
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

/** Returns the path that a folder of the server will have after all jobs; null if it will be deleted. */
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
 * Returns the current path of a folder that the page may still know by an older name, for example in an open message.
 * If one of `folders` has that name now, the name refers to it.
 */
export function latestPath(
  jobs: readonly MailMutationJob[],
  folders: readonly MailFolder[],
  folder: string,
): string {
  if (hasFolder(folders, folder)) return folder;
  return folderJobs(jobs).reduce((path, job) => {
    const confirmed = confirmedPath(job, path);
    return newPathOf(job, confirmed) ?? confirmed;
  }, folder);
}

export function hasFolder(folders: readonly MailFolder[], path: string): boolean {
  return folders.some((folder) => samePath(folder.path, path));
}

/** Returns the folder changes of the jobs. They can also be applied to a list that already includes them. */
export function folderPlans(jobs: readonly MailMutationJob[]): FolderChangePlan[] {
  const changes = folderJobs(jobs);
  return changes.map((job, index) => {
    const later = isPending(job) ? [] : changes.slice(index + 1).filter((other) => !isPending(other));
    // Another folder now has the path that the job freed.
    const isReused = (path: string) => later.some((other) => bringsPath(other, path));
    const renamedPaths = job.folderChange.renamedPaths.filter(([path]) => !isReused(path));
    return { ...job.folderChange, renamedPaths };
  });
}

/** Returns true if the job gave a folder this path. */
function bringsPath({ folderChange: plan }: FolderJob, path: string): boolean {
  if (plan.previousPath === undefined) return plan.path === path;
  return plan.renamedPaths.some(([, newPath]) => newPath === path);
}

/** Returns the path after `jobs` of a folder that was called `folder` before them. */
export function pathAfter(jobs: readonly FolderJob[], folder: string): string {
  return jobs.reduce((path, job) => newPathOf(job, path) ?? path, folder);
}

/** Returns undefined if the job doesn't change the path, null if it deletes the folder. */
export function newPathOf({ folderChange: plan }: FolderJob, path: string): string | null | undefined {
  const pair = plan.renamedPaths.find(([previousPath]) => previousPath === path);
  if (pair) return pair[1];
  // Subfolders that were unknown when the change was planned move along.
  const { previousPath, path: newPath, delimiter } = plan;
  if (previousPath === undefined || newPath === undefined || !isBelow(path, previousPath, delimiter)) {
    return undefined;
  }
  return rebasePath(path, previousPath, newPath, delimiter);
}

/** Returns undefined if the job didn't move a folder to this path. */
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

/** Returns the actual path of a folder that the server created under another path than planned. */
export function confirmedFolder(jobs: readonly MailMutationJob[], folder: string): string {
  return folderJobs(jobs).reduce((path, job) => confirmedPath(job, path), folder);
}

function confirmedPath({ folderChange: plan }: FolderJob, path: string): string {
  const { provisionalPath, path: confirmed, delimiter } = plan;
  if (provisionalPath === undefined || confirmed === undefined) return path;
  return rebasePath(path, provisionalPath, confirmed, delimiter);
}
