/*
 * Translates a reminder's message in both directions: from a local number to a Gmail id, and from
 * a Gmail id back to a local number. The first direction uses only the numbers of this computer.
 * The second one asks Gmail whether the message is still in its folder before a number is
 * assigned. Both fail rather than point to a different message.
 */
import type { MailAccount } from '../../shared/accounts/account.ts';
import { isFolderPath, type MessageRef } from '../../shared/mail/message.ts';
import type { FolderList } from './folder-list.ts';
import { invalidResponse, messageGone, staleMailbox } from './gmail-errors.ts';
import { inFolder } from './gmail-folders.ts';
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

/** Converts reminders between the Gmail ids of the sync service and the message numbers of this computer. */
export function createGmailReminders({ begin, numbersOf, folders }: Dependencies) {
  return {
    async reminderEmailId(account: MailAccount, { uid, uidValidity, emailId }: Reminded): Promise<string> {
      const numbers = await numbersOf(account);
      // A number has a meaning only within its epoch. After a change, the same number could belong
      // to another message.
      if (uidValidity !== numbers.epoch) throw staleMailbox();
      const id = numbers.lookup(uid);
      // An id that came with the reminder must agree with the one found by number.
      if (id === undefined || (emailId !== undefined && emailId !== id)) throw messageGone();
      return id;
    },

    /** The message with this computer's numbers, if it is still in the folder. */
    async resolveMailReminder(
      account: MailAccount,
      { folder, emailId }: { folder: string; emailId: string },
      signal?: AbortSignal,
    ): Promise<
      Required<Pick<MessageRef, 'accountId' | 'folder' | 'uid' | 'uidValidity'>> & { emailId: string }
    > {
      // Both values are checked before the operation begins, so a malformed reminder causes no
      // request.
      if (!isGmailId(emailId) || !isFolderPath(folder)) throw invalidResponse();
      const operation = await begin(account, { signal });
      const source = await folders.find(operation, folder, true);
      const message = await getMetadata(operation.ask, emailId, { summary: false });
      if (!message || !inFolder(message.labelIds, source)) throw messageGone();
      const { epoch: uidValidity, assign } = operation.numbers;
      // Comes after the folder check, so a message that is gone gets no number here.
      const uid = assign([emailId]).get(emailId) ?? 0;
      return { accountId: account.id, folder: source.path, uid, uidValidity, emailId };
    },
  };
}
