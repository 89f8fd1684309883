import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailArchiveWorker } from '../archive/store/mail-archive-worker.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import type { ExecuteMutation } from '../changes/mail-mutation.ts';
import type { MailboxRoutes } from './mailbox-route.ts';

type Dependencies = Pick<MailboxRoutes, 'mailboxRoute' | 'remoteMail'> & {
  archiveSync: Pick<MailArchiveWorker, 'invalidateFolderCatalog' | 'wake'>;
  /** Applies a change that has reached the server to the local archive. */
  reflectQueuedMutation: MailArchiveView['reflectQueuedMutation'];
};

/** Carries out the user's changes on the servers, then in the local archive. */
export function createChangeExecution(dependencies: Dependencies) {
  const { mailboxRoute, remoteMail, archiveSync, reflectQueuedMutation } = dependencies;
  const execute: ExecuteMutation = async (account, job, signal) => {
    const result = await mailboxRoute(account)
      .execute(account, job, signal)
      .catch((error) => {
        // The folder was deleted elsewhere, so the stored folder list is outdated.
        if (errorCode(error) === 'FOLDER_MISSING') archiveSync.invalidateFolderCatalog(account.id);
        throw error;
      });
    const carriedOutAt = Date.now();
    if (job.folderChange) {
      const isAsPlanned = result?.path === undefined || result.path === job.folderChange.path;
      archiveSync.invalidateFolderCatalog(account.id, isAsPlanned ? job : undefined);
    }
    await reflectQueuedMutation(account, job, result, signal);
    return { ...result, carriedOutAt };
  };

  return {
    execute,

    /** Marks the message of a due reminder as unread at once, without the queue, because the reminder waits for it. */
    async markUnread(account: MailAccount, ref: MessageRef, signal: AbortSignal): Promise<{ ok: true }> {
      const input = { ...ref, read: false, exactFolder: true };
      const result = await remoteMail.updateFlags(account, input, signal);
      if (result.ok)
        await reflectQueuedMutation(account, { operation: 'updateFlags', input }, result, signal);
      return result;
    },
  };
}
