import type { MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { MailMutationJob, MessageJob } from './mail-mutation.ts';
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
    return { job: moveInput(withFormerFolders(job, jobs.slice(0, position), uids), first, present), uids };
  }
  // A bulk action doesn't fail because messages have already left their folder.
  if (job.operation !== 'batchMessages' || uids.includes('lost')) throw unknownPlace();
  return { job, uids };
}

/** Adds to Gmail letters that return to a folder in which other folders they were before they left it. */
function withFormerFolders(
  job: MessageJob,
  earlier: readonly MailMutationJob[],
  uids: ReadyJob['uids'],
): MessageJob {
  const moves = new Map(
    earlier.flatMap(({ messages = [] }) =>
      messages.flatMap((message) => (message.target ? [[placeKey(message.target), message] as const] : [])),
    ),
  );
  const formerLabels = new Map<number, readonly string[]>();
  const messages = job.messages.map((message, index) => {
    const left = message.target && moves.get(placeKey(message.source));
    if (!left || !samePath(left.source.folder, message.target?.folder ?? '')) return message;
    const uid = uids[index];
    if (left.labels && typeof uid === 'number') formerLabels.set(uid, left.labels);
    return left.alsoIn ? { ...message, backTo: left.alsoIn } : message;
  });
  return { ...job, messages, ...(formerLabels.size > 0 && { formerLabels }) };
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
