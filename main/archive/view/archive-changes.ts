import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { FlagChanges } from '../../../shared/mail/flag-changes.ts';
import type { MessagePlace } from '../../../shared/mail/message.ts';
import type { MutationResult, QueuedChange } from '../../changes/mail-mutation.ts';
import type { BatchInput, MailAccess } from '../../mail/access/mail-access.ts';
import { type LocalMail, localMessageScope } from './archive-trust.ts';
import type { FolderRevisions } from './folder-revisions.ts';
import { type BatchOutcome, preserveMovedContent } from './moved-messages.ts';

/** The result of a change to messages of one folder. Without `changes`, the messages have left the folder. */
type Outcome = { changes?: FlagChanges | undefined; changed: readonly number[]; missing?: readonly number[] };

type Dependencies = LocalMail & {
  remoteMail: Pick<MailAccess, 'updateFlags' | 'sendMessage' | 'fileSentCopy'>;
  revisions: FolderRevisions;
  onChange: () => void;
};

/** Applies every change that the server has accepted to the archive, so that it never shows an older state. */
export function createArchiveChanges({ archive, sync, remoteMail, revisions, onChange }: Dependencies) {
  const local = { archive, sync };

  async function reflect(
    account: MailAccount,
    ref: Omit<MessagePlace, 'uid'>,
    { changes, changed, missing = [] }: Outcome,
  ): Promise<void> {
    // This comes first, so that no running listing or scan can bring back the earlier state.
    revisions.record(account.id, ref.folder, revisions.next());
    sync.wake(account.id, ref.folder, { invalidate: true });
    try {
      const scope = await localMessageScope(local, account, ref);
      if (!scope) return;
      const refs = (uids: readonly number[]) => uids.map((uid) => ({ ...scope, uid }));
      const gone = changes ? missing : [...changed, ...missing];
      const hasDeleted = gone.length > 0 && (await archive.applyMessageChanges(refs(gone)));
      if (changes && changed.length > 0) await archive.applyMessageChanges(refs(changed), changes);
      // Lists get changed flags from the server, but deletions only from the archive.
      if (hasDeleted) onChange();
    } catch {
      // The next scan of the folder corrects the archive.
    }
  }

  async function reflectBatch(account: MailAccount, input: BatchInput, result: BatchOutcome): Promise<void> {
    const { applied = input.uids, moved, changes, destination } = result;
    const changed = moved || changes ? applied : [];
    // Without a UIDVALIDITY, the UIDs may have belonged to other messages.
    const missing = input.uidValidity ? (result.missing ?? []) : [];
    // Called before any `await`, so that one reading of the folder list serves both folders.
    if (destination !== undefined) sync.wake(account.id, destination);
    if (changed.length > 0 || missing.length > 0)
      await reflect(account, input, { changes, changed, missing });
  }

  return {
    async updateFlags(...[account, input, signal]: Parameters<MailAccess['updateFlags']>) {
      const result = await remoteMail.updateFlags(account, input, signal);
      await reflect(account, input, { changes: flagsOf(input), changed: [input.uid] });
      return result;
    },

    async sendMessage(...[account, ...letter]: Parameters<MailAccess['sendMessage']>) {
      const result = await remoteMail.sendMessage(account, ...letter);
      // The server has filed the sent copy, unless `copy` says that the program must do it.
      if (!result.copy) sync.wake(account.id);
      return result;
    },

    async fileSentCopy(...[account, copy]: Parameters<MailAccess['fileSentCopy']>) {
      await remoteMail.fileSentCopy(account, copy);
      sync.wake(account.id);
    },

    /** Applies a queued change that has reached the server. */
    async reflectQueuedMutation(
      account: MailAccount,
      { operation, input }: QueuedChange,
      result: MutationResult | undefined,
      signal: AbortSignal,
    ): Promise<void> {
      if (operation === 'updateFlags') {
        await reflect(account, input, { changes: flagsOf(input), changed: [input.uid] });
      }
      if (operation === 'batchMessages' && result) {
        if (result.moved) await preserveMovedContent(local, account, input, result, signal);
        if (!signal.aborted) await reflectBatch(account, input, result);
      }
    },
  };
}

function flagsOf({ read, starred }: { read?: unknown; starred?: unknown }): FlagChanges {
  return {
    ...(typeof read === 'boolean' && { read }),
    ...(typeof starred === 'boolean' && { starred }),
  };
}
