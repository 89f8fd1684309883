import { randomUUID } from 'node:crypto';
import { type MessagePlace, messagePlace } from '../../shared/mail/message.ts';
import type { MailMutationJob, MessageJob, MutationResult, QueuedMessage } from './mail-mutation.ts';
import { isProvisional } from './numbering.ts';
import { isNeeded, neededPlaces } from './queued-jobs.ts';
import { inputUids, moveInput, type ReadyJob } from './ready-job.ts';

/** Returns the queue after a message job was carried out. */
export function afterApplied(
  jobs: readonly MailMutationJob[],
  stored: MessageJob,
  ready: ReadyJob<MessageJob>,
  result: MutationResult,
  now: number,
): MailMutationJob[] {
  const messages = appliedMessages(stored, ready, result);
  const settled = messages.length > 0 ? [{ ...stored, messages, appliedAt: now }] : [];
  return replaceJob(jobs, stored, [...settled, ...remainder(stored, ready)]);
}

/** Returns the queue after a message job was refused. Later changes find its messages in their old places. */
export function afterRefused(
  jobs: readonly MailMutationJob[],
  stored: MessageJob,
  ready: ReadyJob<MessageJob> | undefined,
  now: number,
): MailMutationJob[] {
  if (!ready) return replaceJob(jobs, stored, []);
  if (!isNeeded(stored, neededPlaces(jobs))) return replaceJob(jobs, stored, remainder(stored, ready));
  return afterApplied(jobs, stored, ready, { moved: false }, now);
}

function appliedMessages(
  stored: MessageJob,
  { job, uids }: ReadyJob<MessageJob>,
  result: MutationResult,
): QueuedMessage[] {
  const applied = new Set(result.applied ?? inputUids(job));
  const newPlaces = new Map(result.undo?.map(({ sourceUid, ...place }) => [sourceUid, place]));
  return stored.messages.flatMap((message, index) => {
    const uid = uids[index];
    const isApplied = typeof uid === 'number' && applied.has(uid);
    if (!message.target) return isApplied ? [message] : [];
    if (uid === 'elsewhere' || uid === 'lost') return [];
    // Others may have been moved by an earlier attempt whose answer was lost. They have left their folder.
    if (typeof uid !== 'number') return [message];
    const told = newPlaces.get(uid);
    const stays = isApplied && result.moved === false;
    const place = stays ? { ...job.input, uid } : (told ?? (isApplied && knownPlace(message, result)));
    const labels = told?.labels;
    return [place ? { ...message, real: messagePlace(place), ...(labels && { labels }) } : message];
  });
}

/** If UIDs are the same in every folder, the new place is known without the server's answer. */
function knownPlace({ target }: QueuedMessage, { destination }: MutationResult): MessagePlace | undefined {
  if (!target || isProvisional(target)) return undefined;
  return { ...target, folder: destination ?? target.folder };
}

/** Returns a job for the messages that this run left out because they are in another folder. */
function remainder(stored: MessageJob, { uids }: ReadyJob<MessageJob>): MessageJob[] {
  const messages = stored.messages.filter((_, index) => uids[index] === 'elsewhere');
  if (messages.length === 0) return [];
  const sourceUids = messages.map(({ source }) => source.uid);
  return [{ ...moveInput(stored, stored.input, sourceUids), id: randomUUID(), messages }];
}

function replaceJob(
  jobs: readonly MailMutationJob[],
  job: MailMutationJob,
  replacement: MailMutationJob[],
): MailMutationJob[] {
  return jobs.flatMap((other) => (other === job ? replacement : [other]));
}
