import { randomUUID } from 'node:crypto';
import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { samePath } from '../../shared/mail/folder.ts';
import { MAX_UID, type MessagePlace, messagePlace, PROVISIONAL } from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import { mailboxBinding, sameBinding } from '../accounts/mailbox-identity.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import type {
  MailMutationJob,
  MessageInputs,
  MessageJobOptions,
  MessageOperation,
  QueuedMessage,
} from './mail-mutation.ts';
import { createPlaceFinder, placeKey, unknownPlace } from './message-places.ts';
import { isProvisional } from './numbering.ts';
import { isNeeded, isPending, jobsOf, neededPlaces, pruneJobs } from './queued-jobs.ts';
import { limitSummaries, queuedSummary } from './queued-summary.ts';

/** The approximate size of a job and of each message in it, without summaries, and the limit for all. */
const JOB_SIZE = 500;
const MESSAGE_SIZE = 250;
const MAX_QUEUE_SIZE = 6_000_000;

/**
 * Stores a change of messages in the profile. Returns the messages as listings will show them. `latest` translates
 * older names of folders.
 */
export function enqueueMessages<Operation extends MessageOperation>(
  profile: ProfileDocument,
  account: MailAccount,
  latest: (folder: string) => string,
  operation: Operation,
  request: MessageInputs[Operation],
  { summaries, target, alsoIn, changes, unasked }: MessageJobOptions,
): { job: MailMutationJob; messages: QueuedMessage[] } {
  const jobs = jobsOf(profile, account);
  const input = withLatestPaths(request, latest);
  const sources = sourcesOf(input);
  if (isProvisional(input)) {
    const findPlace = createPlaceFinder(jobs, latest);
    // Those that left the mailbox meanwhile have no place.
    if (sources.every((source) => isProvisional(findPlace(source)))) throw unknownPlace();
  }
  const destination = target === undefined ? undefined : latest(target);
  const messages = sources.map((source): QueuedMessage => {
    const summary = queuedSummary(summaries?.get(source.uid));
    const others = alsoIn?.get(source.uid);
    const backTo = others && destination !== undefined && foldersBefore(jobs, source, destination);
    return {
      source,
      ...(destination !== undefined && { target: placeIn(profile, account, source, destination) }),
      ...(others && { alsoIn: others }),
      ...(backTo && { backTo }),
      ...(summary && { summary }),
    };
  });
  const job = addJob(profile, account, {
    operation,
    input,
    messages,
    ...(changes && { changes }),
    ...(unasked && { unasked }),
  });
  return { job, messages };
}

/** If a letter moves back to the folder it came from, returns the other folders that contained it then. */
function foldersBefore(
  jobs: readonly MailMutationJob[],
  source: MessagePlace,
  destination: string,
): string[] | undefined {
  const key = placeKey(source);
  const moves = jobs.flatMap(({ messages = [] }) =>
    messages.filter(({ target }) => target && placeKey(target) === key),
  );
  const last = moves.at(-1);
  return last && samePath(last.source.folder, destination) ? last.alsoIn : undefined;
}

/** The page may still use folder names from before a rename. */
function withLatestPaths<Input extends MessageInputs[MessageOperation]>(
  input: Input,
  latest: (path: string) => string,
): Input {
  const destination = 'destination' in input ? input.destination : undefined;
  return {
    ...input,
    folder: latest(input.folder),
    ...(destination !== undefined && { destination: latest(destination) }),
  };
}

function sourcesOf(input: MessageInputs[MessageOperation]): MessagePlace[] {
  const uids = 'uids' in input ? input.uids : [input.uid];
  return uids.map((uid) => messagePlace({ ...input, uid }));
}

/** Returns the place under which a moved message is shown until the server has given it a UID. */
function placeIn(
  profile: ProfileDocument,
  account: MailAccount,
  source: MessagePlace,
  folder: string,
): MessagePlace {
  // Gmail messages have the same UID in every folder.
  if (isManagedGmail(account)) return { ...source, folder };
  profile.mailMutationUid = ((profile.mailMutationUid ?? 0) % MAX_UID) + 1;
  return { ...source, folder, uid: profile.mailMutationUid, uidValidity: PROVISIONAL };
}

/** `detail` holds the operation, its input and its effects. */
export function addJob(profile: ProfileDocument, account: MailAccount, detail: object): MailMutationJob {
  const binding = mailboxBinding(account);
  if (!profile.accounts.some((known) => sameBinding(mailboxBinding(known), binding))) {
    throw new UserError('Настройки аккаунта изменились. Обновите список писем.');
  }
  const job = { id: randomUUID(), ...binding, ...detail } as MailMutationJob;
  profile.mailMutations = withRoom([...pruneJobs(profile, Date.now()), job]);
  limitSummaries(profile.mailMutations);
  return job;
}

/** Limits the queue, because a full profile could no longer save anything, not even a draft. */
function withRoom(jobs: MailMutationJob[]): MailMutationJob[] {
  if (sizeOf(jobs) <= MAX_QUEUE_SIZE) return jobs;
  const needed = neededPlaces(jobs);
  const unfinished = jobs.filter((job) => isPending(job) || isNeeded(job, needed));
  if (sizeOf(unfinished) <= MAX_QUEUE_SIZE) return unfinished;
  throw new UserError('Слишком много изменений ждёт отправки на почтовый сервер. Дождитесь синхронизации.');
}

function sizeOf(jobs: readonly MailMutationJob[]): number {
  return jobs.reduce((size, job) => size + JOB_SIZE + (job.messages?.length ?? 0) * MESSAGE_SIZE, 0);
}
