/*
 * Replays the pending jobs in order and carries each message's read state from one job to the next
 * by place, so a later job counts against what earlier ones leave.
 */
import { isInbox } from '../../shared/mail/folder.ts';
import type { MailMutationJob } from './mail-mutation.ts';
import { placeKey } from './message-places.ts';
import { isPending } from './queued-jobs.ts';

/** What the pending changes will add to the unread messages of the inbox. */
export function pendingInboxDelta(jobs: readonly MailMutationJob[] = []): number {
  const readStates = new Map<string, boolean>();
  let delta = 0;
  for (const job of jobs.filter(isPending)) {
    for (const { source, target, summary, read } of job.messages ?? []) {
      const key = placeKey(source);
      const before = readStates.get(key) ?? (summary ? summary.read === true : read);
      if (before === undefined) continue;
      const after = job.changes?.read ?? before;
      if (isInbox(source.folder) && !before) delta -= 1;
      if (isInbox((target ?? source).folder) && !after) delta += 1;
      // The old place counts as read once the message has left, so a later job naming it subtracts
      // nothing.
      readStates.set(key, target ? true : after);
      if (target) readStates.set(placeKey(target), after);
    }
  }
  return delta;
}
