import { isInbox } from '../../shared/mail/folder.ts';
import { folderJobs, pathAfter } from './folder-paths.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { placeKey } from './message-places.ts';
import { isPending } from './queued-jobs.ts';

/** Numbers to add to the server's counts of a folder. */
type FolderDelta = { total: number; unread: number };

/** Returns the effect of changes that the server hasn't counted yet, by the folder's shown path. */
export function folderDeltas(
  jobs: readonly MailMutationJob[],
  isCounted = (job: MailMutationJob) => !isPending(job),
): (path: string) => FolderDelta {
  const deltas = new Map<string, FolderDelta>();
  const deltaOf = (path: string) => {
    const key = isInbox(path) ? 'INBOX' : path;
    const delta = deltas.get(key) ?? { total: 0, unread: 0 };
    deltas.set(key, delta);
    return delta;
  };
  const readStates = new Map<string, boolean>();
  const laterRenames = folderJobs(jobs).filter(isPending);
  for (const job of jobs) {
    if (job === laterRenames[0]) laterRenames.shift();
    if (isCounted(job)) continue;
    for (const { source, target, real, summary, read } of job.messages ?? []) {
      const from = deltaOf(pathAfter(laterRenames, source.folder));
      const to = deltaOf(pathAfter(laterRenames, (real ?? target ?? source).folder));
      from.total -= 1;
      to.total += 1;
      const before = readStates.get(placeKey(source)) ?? (summary ? summary.read === true : read);
      if (before === undefined) continue;
      const after = job.changes?.read ?? before;
      if (!before) from.unread -= 1;
      if (!after) to.unread += 1;
      readStates.set(placeKey(source), target ? true : after);
      if (target) readStates.set(placeKey(target), after);
    }
  }
  return deltaOf;
}

/** Returns how the pending changes will affect the unread count of the inbox. */
export function pendingInboxDelta(jobs: readonly MailMutationJob[] = []): number {
  return folderDeltas(jobs)('INBOX').unread;
}
