import type { MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { MailMutationJob, MessageJob, QueuedMessage } from './mail-mutation.ts';
import { createPlaceFinder, placeKey, unknownPlace } from './message-places.ts';
import { isPresentNumber, isProvisional } from './numbering.ts';
import { jobsOf } from './queued-jobs.ts';

/** A job whose input has the current places of its messages. */
export type ReadyJob<Job = MailMutationJob> = {
  job: Job;
  /**
   * For each message of the job: its current UID, or why this run leaves it out. `elsewhere`: it is in another folder
   * than the others. `gone`: it has already left its folder. `lost`: it can't be found.
   */
  uids: (number | 'elsewhere' | 'gone' | 'lost')[];
};

export function hasWork({ job, uids }: ReadyJob): boolean {
  return job.messages === undefined || uids.some((uid) => typeof uid === 'number');
}

/**
 * Prepares a job for sending by finding the current places of its messages, which earlier queued moves may have changed.
 * One run handles messages of one folder; the others follow in the next run.
 */
export function readyJob(profile: ProfileDocument, account: MailAccount, job: MailMutationJob): ReadyJob {
  if (job.messages === undefined) return { job, uids: [] };
  const jobs = jobsOf(profile, account);
  const position = jobs.findIndex(({ id }) => id === job.id);
  const findPlace = createPlaceFinder(jobs.slice(0, position));
  const places = job.messages.map(({ source }) => findPlace(source));
  const isHere = (place: MessagePlace) => isPresentNumber(account, place);

  const first = places.find(isHere);
  const uids = places.map((place, index) => {
    // A place from an earlier server or sign-in may have been outdated: the message is `lost`, not `gone`.
    if (!isHere(place))
      return isProvisional(place) && job.messages[index]?.summary?.messageId ? 'gone' : 'lost';
    return place.folder === first?.folder && place.uidValidity === first.uidValidity
      ? place.uid
      : 'elsewhere';
  });
  if (first) {
    const present = uids.filter((uid) => typeof uid === 'number');
    const labelsOf = labelsBefore(jobs.slice(0, position));
    const labels = new Map(
      uids.flatMap((uid, index) => {
        const before = typeof uid === 'number' && labelsOf(job.messages[index]);
        return before ? [[uid, before]] : [];
      }),
    );
    const known = labels.size > 0 && { formerLabels: labels };
    return { job: { ...moveInput(job, first, present), ...known }, uids };
  }
  // A bulk action doesn't fail because messages have already left their folder.
  if (job.operation !== 'batchMessages' || uids.includes('lost')) throw unknownPlace();
  return { job, uids };
}

/** Returns a function that gives the former labels of a letter which moves back to the folder it came from. */
function labelsBefore(jobs: readonly MailMutationJob[]) {
  const moves = new Map<string, QueuedMessage>();
  for (const message of jobs.flatMap(({ messages = [] }) => messages)) {
    if (message.target && message.labels) moves.set(placeKey(message.target), message);
  }
  return ({ source, target }: Partial<QueuedMessage> = {}): string[] | undefined => {
    const moved = source && target && moves.get(placeKey(source));
    return moved && samePath(moved.source.folder, target.folder) ? moved.labels : undefined;
  };
}

export function inputUids({ operation, input }: MessageJob): number[] {
  return operation === 'batchMessages' ? input.uids : [input.uid];
}

/** Returns the job with these UIDs and this place in its input. */
export function moveInput(
  job: MessageJob,
  { folder, uidValidity }: Omit<MessagePlace, 'uid'>,
  uids: number[],
): MessageJob {
  const place = { folder, ...(uidValidity !== undefined && { uidValidity }) };
  if (job.operation === 'batchMessages') return { ...job, input: { ...job.input, ...place, uids } };
  return { ...job, input: { ...job.input, ...place, uid: uids[0] ?? job.input.uid } };
}
