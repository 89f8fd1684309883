import { isBelow } from '../../shared/mail/folder.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import { revertFolderChange } from './folder-settlement.ts';
import type { FolderJob, MailMutationJob } from './mail-mutation.ts';

/**
 * Answers the later jobs that end with a folder which the server refused to create: whatever would bring messages or
 * folders into it. Other changes of the same messages go on, and find them where they have been all the time.
 * `jobs` are the mailbox's, oldest first.
 */
export function endedWithFolder(jobs: readonly MailMutationJob[], refused: FolderJob): Set<MailMutationJob> {
  const ended = new Set<MailMutationJob>();
  const { path: missing, previousPath, delimiter } = refused.folderChange;
  if (missing === undefined || previousPath !== undefined) return ended;
  const isMissing = (path: string | undefined) =>
    path !== undefined && (path === missing || isBelow(path, missing, delimiter));
  /** Where the messages are that were to go there, by the UID that they would have had. */
  const places = new Map<number, MessagePlace>();

  for (const job of jobs.slice(jobs.indexOf(refused) + 1)) {
    if (job.folderChange) {
      const { path, previousPath } = job.folderChange;
      // Another folder gets the name.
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
