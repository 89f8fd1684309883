import type { MailAccount } from '../../shared/accounts/account.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import type {
  ExecuteMutation,
  FlagInput,
  MailMutationJob,
  MutationResult,
} from '../changes/mail-mutation.ts';
import type { MailProvider } from '../mail/mail-provider.ts';
import { unsupportedOperation } from './live-mail.ts';

type JobInput = MailMutationJob['input'];
/** Has the sync service carry out a change; the id of the job keeps it from being done twice. */
type EnqueueMutation = (
  account: MailAccount,
  jobId: string,
  operation: string,
  args: unknown[],
  options: { signal: AbortSignal },
) => Promise<MutationResult | undefined>;

type Dependencies = {
  liveMail: MailProvider;
  cloudMail?: { enqueueMutation: EnqueueMutation };
  gmailMail?: {
    /** Says the change in labels, the only folders Gmail has, and enqueues that. */
    executeQueuedMutation(
      account: MailAccount,
      operation: string,
      input: JobInput,
      enqueue: (operation: string, args: unknown[]) => Promise<MutationResult | undefined>,
    ): Promise<MutationResult | undefined>;
  };
  archiveSync?: { invalidateFolderCatalog(accountId: string): void };
  /** Writes a change that the server has into the local archive. */
  reflectQueuedMutation?: (
    account: MailAccount,
    operation: MailMutationJob['operation'],
    input: JobInput,
    result: MutationResult | undefined,
    signal: AbortSignal,
  ) => Promise<void>;
};

/** Brings the user's changes to whatever serves the mailbox. */
export function createChangeExecution(dependencies: Dependencies) {
  const { liveMail, cloudMail, gmailMail, archiveSync, reflectQueuedMutation } = dependencies;

  async function carryOut(account: MailAccount, job: MailMutationJob, signal: AbortSignal) {
    const { id, operation, input } = job;
    if (!account.cloudConnection) {
      // A change that is under way is not interrupted: nobody could tell whether the server has it.
      const run = liveMail[operation] as (account: MailAccount, input: JobInput) => Promise<MutationResult>;
      return run(account, input);
    }
    if (!cloudMail) throw unsupportedOperation();
    const enqueue = (name: string, args: unknown[]) =>
      cloudMail.enqueueMutation(account, id, name, args, { signal });
    if (account.provider !== 'gmail') return enqueue(operation, [input]);
    if (!gmailMail) throw unsupportedOperation();
    return gmailMail.executeQueuedMutation(account, operation, input, enqueue);
  }

  const execute: ExecuteMutation = async (account, job, signal) => {
    const result = await carryOut(account, job, signal);
    if (job.folderChange) archiveSync?.invalidateFolderCatalog(account.id);
    await reflectQueuedMutation?.(account, job.operation, job.input, result, signal);
    return result;
  };

  return {
    execute,

    /** Marks the message of a due reminder unread at once, past the queue: the reminder waits for it. */
    async markUnread(account: MailAccount, ref: MessageRef, signal: AbortSignal): Promise<{ ok: true }> {
      const input: FlagInput & { exactFolder: true } = { ...ref, read: false, exactFolder: true };
      const result = await liveMail.updateFlags(account, input, signal);
      if (result.ok) await reflectQueuedMutation?.(account, 'updateFlags', input, result, signal);
      return result;
    },
  };
}
