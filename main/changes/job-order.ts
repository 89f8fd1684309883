/*
 * Chooses which pending jobs of a mailbox may run now. Normally that is just the oldest; once that
 * one is left behind, later jobs may pass it if they share no letter or folder with a job that
 * still waits.
 */
import { isBelow } from '../../shared/mail/folder.ts';
import type { MailMutationJob, QueuedMessage } from './mail-mutation.ts';
import { createPlaceFinder } from './message-places.ts';
import { isPending } from './queued-jobs.ts';
import { isLeftBehind } from './retry.ts';

/**
 * Returns the changes that may be sent next, oldest first. `jobs` are those of one mailbox. They reach the server in
 * their order. One that is left behind only holds up changes of the same letters or folders.
 */
export function nextJobs(jobs: readonly MailMutationJob[]): MailMutationJob[] {
  const pending = jobs.filter(isPending);
  const [first] = pending;
  if (!first || !isLeftBehind(first)) return pending.slice(0, 1);
  const placeOf = createPlaceFinder(jobs);
  const letterOf = ({ source }: QueuedMessage) => {
    const { uidValidity, uid } = placeOf(source);
    return `${uidValidity}:${uid}`;
  };
  const next: MailMutationJob[] = [];
  const waiting: MailMutationJob[] = [];
  for (const job of pending) {
    const isFree = !waiting.some((earlier) => haveCommonSubject(earlier, job, letterOf));
    if (isFree) next.push(job);
    // The first free job that isn't left behind ends the search, so jobs after it keep their
    // order.
    if (isFree && !isLeftBehind(job)) break;
    // Blocked jobs hold up others too: if B shares a letter with A, and C only with B, C waits as
    // well.
    waiting.push(job);
  }
  return next;
}

function haveCommonSubject(
  earlier: MailMutationJob,
  later: MailMutationJob,
  letterOf: (message: QueuedMessage) => string,
): boolean {
  if (earlier.messages && later.messages) {
    const letters = new Set(earlier.messages.map(letterOf));
    return later.messages.some((message) => letters.has(letterOf(message)));
  }
  // With a folder change on either side, paths decide, in both directions: with delimiter `/`, a
  // change of `A` holds up a move into `A/B`, and the reverse.
  const { delimiter = '' } = earlier.folderChange ?? later.folderChange ?? {};
  const others = foldersOf(later);
  return foldersOf(earlier).some((folder) =>
    others.some(
      (other) => folder === other || isBelow(folder, other, delimiter) || isBelow(other, folder, delimiter),
    ),
  );
}

function foldersOf({ folderChange, messages = [] }: MailMutationJob): string[] {
  const folders = folderChange
    ? [folderChange.previousPath, folderChange.path]
    : messages.flatMap(({ source, target }) => [source.folder, target?.folder]);
  return [...new Set(folders)].filter((folder) => folder !== undefined);
}
