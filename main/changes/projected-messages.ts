import type { MailFolder } from '../../shared/mail/folder.ts';
import { folderRoleOf } from '../../shared/mail/folder-roles.ts';
import {
  type MessagePlace,
  type MessageSummary,
  messagePlace,
  type ObservedMessage,
} from '../../shared/mail/message.ts';
import { folderPathFor } from '../mail/change/mail-folder-roles.ts';
import { listedMessageId } from '../mail/list/listed-message-id.ts';
import { DELETED_FOLDER, hasFolder, newPathOf } from './folder-paths.ts';
import type { FolderJob, MailMutationJob, QueuedMessage } from './mail-mutation.ts';
import { placeKey } from './message-places.ts';
import { isPending } from './queued-jobs.ts';
import { fullSummary } from './queued-summary.ts';

/** The state of a message while the jobs are applied. */
export type ProjectedMessage = {
  message: MessageSummary;
  /** The folder in which the server listed the message as a match; undefined if it isn't on the page. */
  listedIn: string | undefined;
  /** The latest job that moved the message. */
  moved: MailMutationJob | undefined;
  flagged: boolean;
  /** True if the server lists the message at a place to which a job has moved it. */
  brought: boolean;
  /** True if the message was deleted with its folder, or if the server lists it at its new place. */
  gone: boolean;
};

/**
 * Applies the jobs of one account to the messages of a page. Returns all messages of the page and the jobs in their
 * final state, and updates for references that the page may still have.
 */
export function playJobs(
  accountId: string,
  jobs: readonly MailMutationJob[],
  folders: readonly MailFolder[],
  listed: readonly MessageSummary[],
  observed: readonly ObservedMessage[],
) {
  const messages: ProjectedMessage[] = [];
  const byPlace = new Map<string, { ref: MessagePlace; projected: ProjectedMessage }>();
  const observations = new Map(observed.map((entry) => [referenceKey(entry), entry]));
  const listedByMessageId = new Map<string, ProjectedMessage>();
  for (const message of listed) {
    const projected = track(message, message.folder);
    if (message.messageId) listedByMessageId.set(copyKey(message, message.folder), projected);
  }

  function track(message: MessageSummary, listedIn?: string): ProjectedMessage {
    const projected = { message, listedIn, moved: undefined, flagged: false, brought: false, gone: false };
    messages.push(projected);
    keepPlace(message, projected);
    return projected;
  }

  /** Later jobs may refer to the message by any of its former places. */
  function keepPlace(ref: MessagePlace, projected: ProjectedMessage): void {
    byPlace.set(placeKey(ref), { ref, projected });
  }

  function messageAt(ref: MessagePlace): ProjectedMessage | undefined {
    return byPlace.get(placeKey(ref))?.projected;
  }

  /** Replaces a moved message by the same message as the page lists it at its new place. */
  function replace(expected: ProjectedMessage, listed: ProjectedMessage): void {
    expected.gone = true;
    // For messages that have just arrived in a folder, the server lists only the headers. Keep the known preview.
    const { preview } = expected.message;
    if (preview && !listed.message.preview) listed.message = { ...listed.message, preview };
    for (const place of byPlace.values()) if (place.projected === expected) place.projected = listed;
  }

  function changeFolder(job: FolderJob): void {
    const newPaths = new Map<string, string | null | undefined>();
    const newPath = (folder: string) => {
      if (!newPaths.has(folder)) {
        // Another folder may have the name that a completed change has freed.
        const isOther = !isPending(job) && hasFolder(folders, folder);
        newPaths.set(folder, isOther ? undefined : newPathOf(job, folder));
      }
      return newPaths.get(folder);
    };
    for (const projected of messages) {
      const folder = newPath(projected.message.folder);
      if (folder === null) projected.gone = true;
      else if (folder !== undefined) projected.message = { ...projected.message, folder };
    }
    const changed = [...byPlace].filter(([, { ref }]) => newPath(ref.folder) !== undefined);
    for (const [key] of changed) byPlace.delete(key);
    for (const [, { ref, projected }] of changed) {
      const folder = newPath(ref.folder);
      if (!folder) continue;
      const arrived = messageAt({ ...ref, folder });
      if (arrived && arrived !== projected) replace(projected, arrived);
      else keepPlace({ ...ref, folder }, projected);
    }
  }

  function move(queued: QueuedMessage, target: MessagePlace, job: MailMutationJob): void {
    const { source, real } = queued;
    const current = messageAt(source) ?? trackQueued(queued);
    const destination = { ...target, folder: targetFolder(job, target.folder), ...real };
    if (placeKey(destination) === placeKey(source)) {
      // The server refused the move.
      if (current) keepPlace(target, current);
      return;
    }
    for (const ref of current ? [source, current.message] : [source]) observeMissing(ref);
    observations.delete(referenceKey(destination));
    // The server may already have moved the message, with its answer pending or lost.
    const arrived =
      messageAt(destination) ??
      (isPending(job) && job.mayBeDone ? findListed(current, destination.folder) : undefined);
    if (arrived && arrived !== current) {
      if (current) replace(current, arrived);
      arrived.brought = true;
      keepPlace(target, arrived);
      return;
    }
    if (!current) return;
    const { scopePath: _scopePath, folderRole: _folderRole, ...message } = current.message;
    const role = folderRoleOf(folders, destination.folder);
    current.message = {
      ...message,
      ...destination,
      id: listedMessageId(accountId, destination.folder, destination.uid),
      ...(role && { folderRole: role }),
    };
    keepPlace(destination, current);
    keepPlace(target, current);
    current.moved = job;
    // After a completed move, a message without a new place no longer exists or can only be listed by the server.
    current.gone = destination.folder === DELETED_FOLDER || !(isPending(job) || real);
    observe(current.message, current.message);
  }

  /** The folder of a role such as "Trash" may have been unknown when the move was queued. */
  function targetFolder({ operation, input }: MailMutationJob, folder: string): string {
    const isRole = operation === 'batchMessages' && input.action !== 'move';
    return isRole ? folderPathFor(folders, folder) : folder;
  }

  function findListed(moved: ProjectedMessage | undefined, folder: string): ProjectedMessage | undefined {
    const found = moved && listedByMessageId.get(copyKey(moved.message, folder));
    return found?.gone ? undefined : found;
  }

  function changeFlags(queued: QueuedMessage, changes: NonNullable<MailMutationJob['changes']>): void {
    const current = messageAt(queued.source) ?? trackQueued(queued);
    const reference = current?.message ?? queued.source;
    const seen = observations.get(referenceKey(reference));
    if (seen?.missing) return;
    const flags = { ...current?.message, ...seen, ...changes };
    if (current) {
      current.message = { ...current.message, ...changes };
      current.flagged = true;
    }
    observe(reference, flags);
  }

  /** Tells the state of a letter whose place may be unknown to the server or the archive. */
  function observe(ref: MessagePlace, { read, starred }: Partial<MessageSummary>): void {
    const { uidValidity } = ref;
    if (read === undefined || starred === undefined || uidValidity === undefined) return;
    observations.set(referenceKey(ref), { accountId, ...messagePlace(ref), uidValidity, read, starred });
  }

  function trackQueued({ source, summary }: QueuedMessage): ProjectedMessage | undefined {
    if (!summary) return undefined;
    const { messageId = '', ...known } = fullSummary(summary);
    return track({
      ...known,
      messageId,
      accountId,
      ...source,
      id: listedMessageId(accountId, source.folder, source.uid),
      cc: [],
      size: 0,
    });
  }

  function observeMissing(ref: MessagePlace): void {
    const { uidValidity = '' } = ref;
    observations.set(referenceKey(ref), { accountId, ...messagePlace(ref), uidValidity, missing: true });
  }

  for (const job of jobs) {
    if (job.folderChange) changeFolder(job);
    for (const queued of job.messages ?? []) {
      if (queued.target) move(queued, queued.target, job);
      else if (job.changes) changeFlags(queued, job.changes);
    }
  }
  return { messages, observed: [...observations.values()] };
}

/** Returns the same key for references that the page treats as equal. */
export function referenceKey({ folder, uid, uidValidity }: MessagePlace): string {
  return `${uidValidity}:${uid}:${folder}`;
}

function copyKey({ messageId }: MessageSummary, folder: string): string {
  return `${messageId} ${folder}`;
}
