import type { MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import type { MessagePlace } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type { MailMutationJob, MessageJob, QueuedMessage } from './mail-mutation.ts';
import { createPlaceFinder, placeKey, unknownPlace } from './message-places.ts';
import { isPresentNumber, isProvisional } from './numbering.ts';
import { jobsOf } from './queued-jobs.ts';
import { findMessages, findSameMessages, type ServerCheck } from './server-check.ts';

/** A job whose input names its messages where they are now. */
export type ReadyJob<Job = MailMutationJob> = {
  job: Job;
  /**
   * Of each message of the job: its UID now, or why this run leaves it out. One that is `gone` has already left
   * its folder; one that is `lost` can't be found.
   */
  uids: (number | 'elsewhere' | 'gone' | 'lost')[];
};

export function hasWork({ job, uids }: ReadyJob): boolean {
  return job.messages === undefined || uids.some((uid) => typeof uid === 'number');
}

/**
 * Messages that an earlier queued move brought are known by the UID that the server gave them. When its answer was
 * lost, they are looked for by their Message-ID. All messages of one run are in one folder; others wait for the next.
 */
export async function readyJob(
  profile: ProfileDocument,
  account: MailAccount,
  job: MailMutationJob,
  server: ServerCheck,
): Promise<ReadyJob> {
  if (job.messages === undefined) return { job, uids: [] };
  const jobs = jobsOf(profile, account);
  const position = jobs.findIndex(({ id }) => id === job.id);
  const findPlace = createPlaceFinder(jobs.slice(0, position));
  const places: MessagePlace[] = job.messages.map(({ source }) => findPlace(source));
  const isHere = (place: MessagePlace) => isPresentNumber(account, place);
  await findLost(server, account, job.messages, places);

  const first = places.find(isHere);
  const uids = places.map((place, index) => {
    // A place of a mailbox that was read in another way may have been out of date.
    if (!isHere(place))
      return isProvisional(place) && job.messages[index]?.summary?.messageId ? 'gone' : 'lost';
    return place.folder === first?.folder && place.uidValidity === first.uidValidity
      ? place.uid
      : 'elsewhere';
  });
  if (first) {
    const present = uids.flatMap((uid, index) => {
      const { letter, summary = letter } = job.messages[index] ?? {};
      return typeof uid === 'number' ? [{ uid, letter: summary }] : [];
    });
    const presentUids = present.map(({ uid }) => uid);
    const letters = new Map(present.flatMap(({ uid, letter }) => (letter ? [[uid, letter]] : [])));
    const labelsOf = labelsBefore(jobs.slice(0, position));
    const labels = new Map(
      uids.flatMap((uid, index) => {
        const before = typeof uid === 'number' && labelsOf(job.messages[index]);
        return before ? [[uid, before]] : [];
      }),
    );
    const known = { letters, ...(labels.size > 0 && { formerLabels: labels }) };
    return { job: { ...moveInput(job, first, presentUids), ...known }, uids };
  }
  // Like known messages that have left their folder, these are no failure of a bulk action.
  if (job.operation !== 'batchMessages' || uids.includes('lost')) throw unknownPlace();
  return { job, uids };
}

/** Tells what a letter had that goes back to the folder from which it was moved last. */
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

async function findLost(
  server: ServerCheck,
  account: MailAccount,
  messages: readonly QueuedMessage[],
  places: MessagePlace[],
): Promise<void> {
  const lost = places.flatMap((place, index) => {
    const { messageId, ...summary } = messages[index]?.summary ?? {};
    return isPresentNumber(account, place) || !messageId ? [] : [{ ...summary, messageId, place, index }];
  });
  for (const [folder, group] of Map.groupBy(lost, ({ place }) => place.folder)) {
    const find = group.every(({ place }) => isProvisional(place)) ? findMessages : findSameMessages;
    const found = await find(server, account, folder, group);
    for (const { index, messageId } of group) {
      const place = found.get(messageId);
      if (place) places[index] = place;
    }
  }
}

export function inputUids({ operation, input }: MessageJob): number[] {
  return operation === 'batchMessages' ? input.uids : [input.uid];
}

/** The job, with an input that names its messages at this place. */
export function moveInput(
  job: MessageJob,
  { folder, uidValidity }: Omit<MessagePlace, 'uid'>,
  uids: number[],
): MessageJob {
  const place = { folder, ...(uidValidity !== undefined && { uidValidity }) };
  if (job.operation === 'batchMessages') return { ...job, input: { ...job.input, ...place, uids } };
  return { ...job, input: { ...job.input, ...place, uid: uids[0] ?? job.input.uid } };
}
