import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { MailArchiveWorker } from '../archive/store/mail-archive-worker.ts';
import type { MailArchiveView } from '../archive/view/mail-archive-view.ts';
import type { ExecuteMutation, MailMutationJob, MutationResult } from '../changes/mail-mutation.ts';
import { derivedUuid } from '../kit/derived-uuid.ts';
import type { MailboxRoutes } from './mailbox-route.ts';

type Dependencies = Pick<MailboxRoutes, 'mailboxRoute' | 'remoteMail'> & {
  archiveSync: Pick<MailArchiveWorker, 'invalidateFolderCatalog' | 'wake'>;
  /** Applies a change that has reached the server to the local archive. */
  reflectQueuedMutation: MailArchiveView['reflectQueuedMutation'];
  /** Returns the new name of a folder that another computer may have renamed. */
  renamedFolder: (accountId: string, path: string) => Promise<string | undefined>;
};

/** Carries out the user's changes on the servers, then in the local archive. */
export function createChangeExecution(dependencies: Dependencies) {
  const { mailboxRoute, remoteMail, archiveSync, reflectQueuedMutation, renamedFolder } = dependencies;

  const execute: ExecuteMutation = async (account, job, signal) => {
    let result: MutationResult | undefined;
    try {
      result = await mailboxRoute(account).execute(account, job, signal);
    } catch (error) {
      if (errorCode(error) !== 'FOLDER_MISSING') throw error;
      // The folder was deleted or renamed elsewhere, so the stored folder list is outdated.
      archiveSync.invalidateFolderCatalog(account.id);
      const renamed = await withNewDestination(account, job).catch(() => undefined);
      if (!renamed) throw error;
      return execute(account, renamed, signal);
    }
    const carriedOutAt = Date.now();
    if (job.folderChange) {
      const isAsPlanned = result?.path === undefined || result.path === job.folderChange.path;
      archiveSync.invalidateFolderCatalog(account.id, isAsPlanned ? job : undefined);
    }
    await reflectQueuedMutation(account, job, result, signal);
    return { ...result, carriedOutAt };
  };

  async function withNewDestination(account: MailAccount, job: MailMutationJob) {
    if (job.operation !== 'batchMessages' || job.input.destination === undefined) return undefined;
    const destination = await renamedFolder(account.id, job.input.destination);
    if (destination === undefined) return undefined;
    // For the sync service, another destination is another job. It recognises each attempt by the same id.
    const id = derivedUuid(`${job.id} ${destination}`);
    return { ...job, id, input: { ...job.input, destination } };
  }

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
