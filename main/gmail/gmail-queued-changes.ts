import type { MailAccount } from '../../shared/accounts/account.ts';
import { flagChangesOf } from '../../shared/mail/flag-changes.ts';
import { validPath } from '../../shared/mail/folder.ts';
import { isRecord } from '../../shared/records.ts';
import type { MutationResult, QueuedChange, QueuedMessage } from '../changes/mail-mutation.ts';
import type { BatchResult } from '../mail/access/mail-access.ts';
import { moveTargets } from '../mail/change/mail-folder-roles.ts';
import type { FolderList } from './folder-list.ts';
import { gmailError, messageGone, staleMailbox } from './gmail-errors.ts';
import { allMail, type GmailFolder, INBOX, systemFolder } from './gmail-folders.ts';
import { isGmailId } from './gmail-values.ts';
import type { MailboxNumbers } from './identity-index.ts';
import { flagLabels, movedLabels, requireOtherFolder } from './label-arithmetic.ts';

/** The sync service's input for label changes. It identifies the user's own labels by their folders. */
type GmailMutationInput = {
  ids: string[];
  addLabelIds?: string[];
  removeLabelIds?: string[];
  addFolder?: string;
  removeFolder?: string;
  untrash?: true;
};
type GmailDescriptor = {
  mutation: 'gmailModify' | 'gmailTrash';
  destination?: string;
  options: Omit<GmailMutationInput, 'ids'>;
};

/** The requested change, and the known details of its letters besides their numbers. */
type GmailJob = QueuedChange & { messages?: QueuedMessage[] | undefined };
/** Queues one change of a job. `part` distinguishes the changes of the same job. */
type Enqueue = (operation: string, args: unknown[], part: number) => Promise<MutationResult | undefined>;

type Dependencies = {
  numbersOf: (account: MailAccount) => Promise<MailboxNumbers>;
  folders: Pick<FolderList, 'forget'>;
};

/** Converts queued changes to label changes and passes them to the sync service, without a request to Gmail. */
export function createQueuedChanges({ numbersOf, folders }: Dependencies) {
  return async (
    account: MailAccount,
    { operation, input: job, messages = [] }: GmailJob,
    enqueue: Enqueue,
  ): Promise<MutationResult | undefined> => {
    if (operation !== 'batchMessages' && operation !== 'updateFlags') {
      const result = await enqueue(operation, [job], 0);
      folders.forget(account);
      return result;
    }
    const numbers = await numbersOf(account);
    const isStale = Boolean(job.uidValidity) && job.uidValidity !== numbers.epoch;
    // Gmail's own message ids are preferred: the numbers may have been assigned anew since, or come from a backup.
    const queuedIds = new Map(
      messages.flatMap(({ source, summary, emailId = summary?.emailId }) =>
        source.uidValidity === job.uidValidity && isGmailId(emailId) ? [[source.uid, emailId]] : [],
      ),
    );
    if (isStale && queuedIds.size === 0) throw staleMailbox();
    const idOf = (uid: number) => queuedIds.get(uid) ?? (isStale ? undefined : numbers.lookup(uid));
    const changes = 'action' in job ? flagChangesOf(job.action) : job;
    const foldersBefore = new Map(messages.map(({ source, backTo }) => [source.uid, backTo]));
    const descriptorOf = (uid: number): GmailDescriptor =>
      'action' in job && !changes
        ? moveDescriptor(job.folder, job.destination ?? moveTargets[job.action], foldersBefore.get(uid))
        : { mutation: 'gmailModify', options: flagLabels(changes ?? {}) };

    const uids = [...new Set('uids' in job ? job.uids : [job.uid])];
    const ids = new Map(uids.map((uid) => [uid, idOf(uid)]));
    const descriptors = new Map(uids.map((uid) => [uid, descriptorOf(uid)]));
    const [destination] = [...descriptors.values()].map((descriptor) => descriptor.destination);
    const missingIds: unknown[] = [];
    // Letters that are moved back may have had different labels, so they are grouped by change.
    const alike = Map.groupBy(uids, (uid) => JSON.stringify(descriptors.get(uid)));
    for (const [part, [text, group]] of [...alike].entries()) {
      const { mutation, options }: GmailDescriptor = JSON.parse(text);
      const known = group.flatMap((uid) => ids.get(uid) ?? []);
      if (known.length === 0) continue;
      const answer: unknown = await enqueue(mutation, [{ ids: known, ...options }], part);
      if (isRecord(answer) && Array.isArray(answer.missingIds)) missingIds.push(...answer.missingIds);
    }
    const isMissing = (uid: number) => [...missingIds, undefined].includes(ids.get(uid));

    if (!('action' in job)) {
      if (uids.some(isMissing)) throw messageGone();
      return { ok: true };
    }
    const result: BatchResult = {
      applied: uids.filter((uid) => !isMissing(uid)),
      missing: uids.filter(isMissing),
      moved: !changes,
      undo: [],
      ...(destination !== undefined && { destination }),
      ...(changes && { changes }),
    };
    return result;
  };
}

/**
 * Converts a move to label changes, using only the folder names. A letter that is moved back gets its former labels:
 * `before` lists the other folders that it was in.
 */
function moveDescriptor(
  source: string,
  target: string | undefined,
  before?: readonly string[],
): GmailDescriptor {
  const [from, to] = [folderAt(source), folderAt(target)];
  if (to === allMail) throw gmailError('Укажите целевую папку.', 'VALIDATION');
  requireOtherFolder(from, to);
  const destination = to.path;
  if (to.label === 'TRASH') return { mutation: 'gmailTrash', destination, options: {} };
  const isTrashed = from.label === 'TRASH';
  // A message in "all mail" may or may not be spam.
  const moved = movedLabels(from, to, { isTrashed, isSpam: isTrashed || from === allMail });
  const stays = before?.includes(from.path) === true;
  const wasInInbox = before?.includes(INBOX.path) === true;
  const add = wasInInbox ? [...moved.add, INBOX.label] : moved.add;
  const remove = moved.remove.filter((label) => !add.includes(label) && !(stays && label === from.label));
  const isOwn = (folder: GmailFolder) => folder.label === undefined && folder !== allMail;
  return {
    mutation: 'gmailModify',
    destination,
    options: {
      addLabelIds: add,
      removeLabelIds: remove,
      ...(isOwn(to) && { addFolder: to.path }),
      ...(isOwn(from) && !stays && { removeFolder: from.path }),
      ...(isTrashed && { untrash: true }),
    },
  };
}

/** The exact folder named by a queued change. A label of the user has no label id here. */
function folderAt(path: unknown): GmailFolder {
  const valid = validPath(path);
  return valid === allMail.path ? allMail : (systemFolder(valid, true) ?? { path: valid });
}
