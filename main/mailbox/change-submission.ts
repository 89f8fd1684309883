/*
 * Checks changes to messages and hands them to the mutation queue without waiting for a mail
 * server to carry them out. A batch either changes flags or has a target folder; for a target, the
 * folder catalog is seeded first and the result includes what is needed to undo the move.
 * Summaries given by the caller take precedence, and the local archive fills the gaps in a batch.
 * Both functions check the reference against the account's current sign-in method before they
 * queue anything.
 */
import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { type FlagChanges, flagChangesOf } from '../../shared/mail/flag-changes.ts';
import { samePath } from '../../shared/mail/folder.ts';
import {
  type MessageRef,
  type MessageSummary,
  type MutationSummary,
  messagePlace,
} from '../../shared/mail/message.ts';
import { UserError } from '../../shared/user-error.ts';
import type { MessageJobOptions } from '../changes/mail-mutation.ts';
import type { MailMutationQueue } from '../changes/mail-mutation-queue.ts';
import { isProvisional } from '../changes/numbering.ts';
import { fullSummary } from '../changes/queued-summary.ts';
import type { BatchInput, BatchResult } from '../mail/access/mail-access.ts';
import { requireCurrentMethodRef } from '../mail/access/method-reference.ts';
import { folderPathFor, moveTargets } from '../mail/change/mail-folder-roles.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { isVersionedRef } from './message-reference.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  queue: MailMutationQueue;
  seedFolderCatalog: (account: MailAccount) => Promise<void>;
  /** Returns the local archive's summary of a message, for changes submitted without one. */
  archivedSummary: (ref: MessageRef) => Promise<MessageSummary | null>;
};

/** Checks the user's changes to messages and queues them. Returns the result that listings show from now on. */
export function createChangeSubmission(dependencies: Dependencies) {
  const { load, queue, seedFolderCatalog, archivedSummary } = dependencies;

  // Falls back to the message's own folder if a move names no destination or the action has no
  // known target. The caller then treats the batch as already done.
  async function targetFolder(
    account: MailAccount,
    { action, destination, folder }: BatchInput,
  ): Promise<string> {
    // This must finish before `foldersFor` is called, because the role of a folder is looked up in
    // that list.
    await seedFolderCatalog(account);
    if (action === 'move') return destination ?? folder;
    return folderPathFor(queue.foldersFor(await load(), account), moveTargets[action] ?? folder);
  }

  // Copies `given` instead of changing the caller's map. A message that the archive doesn't know
  // simply stays without a summary.
  async function knownSummaries(
    account: MailAccount,
    batch: BatchInput,
    given: ReadonlyMap<number, MutationSummary>,
  ): Promise<ReadonlyMap<number, MutationSummary>> {
    if (isProvisional(batch)) return given;
    const summaries = new Map(given);
    for (const uid of batch.uids) {
      if (summaries.has(uid)) continue;
      const ref = { accountId: account.id, ...messagePlace({ ...batch, uid }) };
      // A failing archive must not block the change, so an error counts as no summary.
      const summary = await archivedSummary(ref).catch(() => null);
      if (summary) summaries.set(uid, summary);
    }
    return summaries;
  }

  /** Returns which of `folders` also contain each Gmail letter, according to the local archive. */
  async function otherFolders(
    account: MailAccount,
    { uids, ...batch }: BatchInput,
    folders: readonly string[],
  ): Promise<ReadonlyMap<number, string[]>> {
    // Removes duplicates and the batch's own folder. For a move from INBOX to "Work", the list
    // INBOX, "Work" becomes just "Work".
    const others = [...new Set(folders)].filter((folder) => !samePath(folder, batch.folder));
    const isIn = (folder: string, uid: number) =>
      archivedSummary({ accountId: account.id, ...messagePlace({ ...batch, folder, uid }) }).catch(
        () => null,
      );
    // Every message gets an entry, with an empty list if no other folder contains it.
    const found = uids.map(async (uid): Promise<[number, string[]]> => {
      const summaries = await Promise.all(others.map((folder) => isIn(folder, uid)));
      // `Promise.all` keeps the order of `others`, so the index of a summary is also the index of
      // its folder.
      return [uid, others.filter((_, index) => summaries[index])];
    });
    return new Map(await Promise.all(found));
  }

  const submitMessageBatch = async (
    account: MailAccount,
    input: BatchInput,
    given: ReadonlyMap<number, MutationSummary> = new Map(),
    options: Pick<MessageJobOptions, 'onEnd'> = {},
  ): Promise<BatchResult> => {
    requireCurrentMethodRef(account, input);
    const { action, folder, uids } = input;
    const changes = flagChangesOf(action);
    // An action that changes flags has no target. Below, an undefined `target` therefore means
    // that the messages stay where they are.
    const target = changes ? undefined : await targetFolder(account, input);
    // The messages are already in the target, so nothing is queued. `onEnd` has to be called here,
    // because there is no job that could call it later.
    if (target !== undefined && samePath(target, folder)) {
      options.onEnd?.({});
      return { applied: uids, moved: false, undo: [] };
    }

    const summaries = await knownSummaries(account, input, given);
    // A Gmail letter can be in several folders at once, so the queue is also told which of INBOX
    // and the target already contain it.
    const isLabelled = target !== undefined && isManagedGmail(account);
    // Options that don't apply are left out rather than set to undefined.
    const messages = await queue.queueMessages(account, 'batchMessages', input, {
      summaries,
      ...(target !== undefined && { target }),
      ...(isLabelled && { alsoIn: await otherFolders(account, input, ['INBOX', target]) }),
      ...(changes && { changes }),
      ...options,
    });
    if (target === undefined) return { applied: uids, moved: false, undo: [], ...(changes && { changes }) };
    // Each entry describes the way back. If message 5 of INBOX becomes message 12 of "Work", the
    // entry has `sourceUid` 5, `uid` 12, `folder` "Work" and `destination` INBOX. Messages for
    // which the queue gives no target can't be undone and are left out.
    const undo = messages.flatMap(({ source, target, summary }): BatchResult['undo'] =>
      target
        ? [
            {
              sourceUid: source.uid,
              uid: target.uid,
              folder: target.folder,
              uidValidity: target.uidValidity ?? '',
              destination: source.folder,
              ...(summary && { summary: fullSummary(summary) }),
            },
          ]
        : [],
    );
    return { applied: uids, moved: true, destination: target, undo };
  };

  // An undefined flag is left as it is, while false clears it.
  async function submitMessageFlags(
    account: MailAccount,
    input: MessageRef & FlagChanges & { summary?: MutationSummary },
    unasked = false,
  ): Promise<void> {
    requireCurrentMethodRef(account, input);
    const { uid, read, starred, summary } = input;
    // The values are checked at run time too, since the declared types don't stop a caller from
    // passing a string.
    const areFlags = [read, starred].every((flag) => flag === undefined || typeof flag === 'boolean');
    if (!isVersionedRef(input) || !areFlags) throw new UserError('Некорректные флаги письма.');
    // Drops undefined flags but keeps false: `read: false` with no `starred` gives one change. If
    // neither flag is given, nothing is queued.
    const changes = { ...(read !== undefined && { read }), ...(starred !== undefined && { starred }) };
    if (Object.keys(changes).length === 0) return;
    const summaries = new Map(summary ? [[uid, summary]] : []);
    await queue.queueMessages(
      account,
      'updateFlags',
      { ...messagePlace(input), ...changes },
      { summaries, changes, unasked },
    );
  }

  return { submitMessageBatch, submitMessageFlags };
}
export type ChangeSubmission = ReturnType<typeof createChangeSubmission>;
