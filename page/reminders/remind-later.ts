import { LOCAL_MAIL_REMINDER_SCOPE } from '../../shared/reminders/mail-reminder.ts';
import { messageRef } from '../model/message-keys.ts';
import type { OpenMessage } from '../model/open-message.ts';
import type { DialogRequests } from '../workspace/dialog-requests.ts';
import type { WorkspaceState } from '../workspace/workspace-state.ts';
import type { WorkspaceView } from '../workspace/workspace-view.ts';

/**
 * The reminder that can be set for the open message. There is none unless somebody can store it and find the message again.
 */
export function reminderFor(
  message: OpenMessage,
  { reading }: WorkspaceState,
  { accounts, syncOwner, reminderOwners }: WorkspaceView,
): Omit<DialogRequests['mailReminder'], 'id'> | undefined {
  const account = accounts.find(({ id }) => id === message.accountId);
  if (!account || reading === 'loading') {
    return undefined;
  }
  const { cloudConnection, provider } = account;
  const owner = !cloudConnection
    ? LOCAL_MAIL_REMINDER_SCOPE
    : cloudConnection.status === 'connected'
      ? syncOwner
      : undefined;
  const findable = cloudConnection && provider === 'gmail' ? message.emailId : message.uidValidity;
  if (!owner || !reminderOwners.includes(owner) || !findable) return undefined;
  return {
    syncOwner: owner,
    subject: message.subject,
    message: { ...messageRef(message), ...(message.emailId && { emailId: message.emailId }) },
  };
}
