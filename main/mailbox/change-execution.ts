import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailArchiveWorker } from '../archive/store/mail-archive-worker.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import type { ExecuteMutation, FlagInput, MailMutationJob } from '../changes/mail-mutation.ts';
import type { MailboxRoutes } from './mailbox-route.ts';

/** More changes than are still shown on top of the server's lists. */
const KEPT_TIMES = 1_000;

type Dependencies = MailboxRoutes & {
  archiveSync: Pick<MailArchiveWorker, 'invalidateFolderCatalog' | 'wake'>;
  /** Writes a change that the server has into the local archive. */
  reflectQueuedMutation: MailArchiveView['reflectQueuedMutation'];
};

/** Brings the user's changes to whatever serves the mailbox, and then into the local archive. */
export function createChangeExecution(dependencies: Dependencies) {
  const { mailboxRoute, remoteMail, archiveSync, reflectQueuedMutation } = dependencies;
  /** When the server had the latest changes, by their jobs. */
  const carriedOutAt = new Map<string, number>();

  const execute: ExecuteMutation = async (account, job, signal) => {
    const result = await mailboxRoute(account)
      .execute(account, job, signal)
      .catch((error) => {
        // Somebody else has deleted it, and the stored folder list doesn't know.
        if (errorCode(error) === 'FOLDER_MISSING') archiveSync.invalidateFolderCatalog(account.id);
        // The copy has other letters under its numbers than the server.
        if (errorCode(error) === 'STALE_MAILBOX' && 'folder' in job.input) {
          archiveSync.wake(account.id, job.input.folder, { invalidate: true, retryFailures: true });
        }
        throw error;
      });
    carriedOutAt.set(job.id, Date.now());
    const [oldest] = carriedOutAt.keys();
    if (oldest !== undefined && carriedOutAt.size > KEPT_TIMES) carriedOutAt.delete(oldest);
    if (job.folderChange) archiveSync.invalidateFolderCatalog(account.id);
    await reflectQueuedMutation(account, job.operation, job.input, result, signal);
    return result;
  };

  return {
    execute,
    /** By `Date.now()`; undefined while the server has yet to carry the change out. */
    carriedOutAt: ({ id, appliedAt }: MailMutationJob) => carriedOutAt.get(id) ?? appliedAt,

    /** Marks the message of a due reminder unread at once, past the queue: the reminder waits for it. */
    async markUnread(account: MailAccount, ref: MessageRef, signal: AbortSignal): Promise<{ ok: true }> {
      const input: FlagInput & { exactFolder: true } = { ...ref, read: false, exactFolder: true };
      const result = await remoteMail.updateFlags(account, input, signal);
      if (result.ok) await reflectQueuedMutation(account, 'updateFlags', input, result, signal);
      return result;
    },
  };
}
