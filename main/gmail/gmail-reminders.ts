import type { MailAccount } from '../../shared/accounts/account.ts';
import { isFolderPath, type MessageRef } from '../../shared/mail/message.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { FolderList } from './folder-list.ts';
import { invalidResponse, messageGone, staleMailbox } from './gmail-errors.ts';
import { allMail, inFolder, messageFolder } from './gmail-folders.ts';
import { getMetadata } from './gmail-message.ts';
import type { BeginOperation } from './gmail-operation.ts';
import { isGmailId } from './gmail-values.ts';
import type { MailboxNumbers } from './identity-index.ts';

type Dependencies = {
  begin: BeginOperation;
  numbersOf: (account: MailAccount) => Promise<MailboxNumbers>;
  folders: FolderList;
};
type Reminded = { uid: number; uidValidity: string; emailId?: string };

/** The sync service knows the messages of its reminders by their Gmail ids, each computer by its own numbers. */
export function createGmailReminders({ begin, numbersOf, folders }: Dependencies) {
  return {
    async reminderEmailId(account: MailAccount, { uid, uidValidity, emailId }: Reminded): Promise<string> {
      const numbers = await numbersOf(account);
      if (uidValidity !== numbers.epoch) throw staleMailbox();
      const id = numbers.lookup(uid);
      if (id === undefined || (emailId !== undefined && emailId !== id)) throw messageGone();
      return id;
    },

    /** Where the message is now: in the folder that it had, or in the one to which it has gone since. */
    async resolveMailReminder(
      account: MailAccount,
      { folder, emailId }: { folder: string; emailId: string },
      signal?: AbortSignal,
    ): Promise<
      Required<Pick<MessageRef, 'accountId' | 'folder' | 'uid' | 'uidValidity'>> & { emailId: string }
    > {
      if (!isGmailId(emailId) || !isFolderPath(folder)) throw invalidResponse();
      const operation = await begin(account, { signal });
      const message = await getMetadata(operation.ask, emailId, { summary: false });
      if (!message) throw messageGone();
      const former = await folders.find(operation, folder, true).catch((error: unknown) => {
        if (errorCode(error) !== 'FOLDER_MISSING') throw error;
        return undefined;
      });
      const isThere = former && inFolder(message.labelIds, former);
      const { path } = isThere ? former : messageFolder(message.labelIds, allMail);
      const { epoch: uidValidity, assign } = operation.numbers;
      const uid = assign([emailId]).get(emailId) ?? 0;
      return { accountId: account.id, folder: path, uid, uidValidity, emailId };
    },
  };
}
