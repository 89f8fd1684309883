/*
 * Turns the open message into the request for the reminder dialog. The account and the dialog must
 * be available first, then an owner is chosen, then the value by which the message can be found;
 * failing any step gives undefined.
 */
import { offers } from '../kit/bridge.ts';
import { messageRef } from '../messages/message-keys.ts';
import type { DialogRequests } from './dialog-requests.ts';
import { hasDialog } from './dialogs.tsx';
import type { OpenMessage, WorkspaceState } from './workspace-state.ts';
import { LOCAL_REMINDER_OWNER, type WorkspaceView } from './workspace-view.ts';

/** A reminder of the open message, when one can be set: its owner must keep it and find the message again. */
export function reminderFor(
  message: OpenMessage,
  { reading }: WorkspaceState,
  { accounts, syncOwner, reminderOwners }: WorkspaceView,
): DialogRequests['mailReminder'] | undefined {
  const account = accounts.find(({ id }) => id === message.accountId);
  if (!account || reading === 'loading' || !offers('createMailReminder') || !hasDialog('mailReminder')) {
    return undefined;
  }
  const { cloudConnection, provider } = account;
  // A cloud account that isn't connected gets no owner, rather than falling back to the local one.
  const owner = !cloudConnection
    ? LOCAL_REMINDER_OWNER
    : cloudConnection.status === 'connected'
      ? syncOwner
      : undefined;
  // A cloud Gmail account needs `emailId`, other accounts `uidValidity`; a missing or zero value
  // rules the reminder out.
  const findable = cloudConnection && provider === 'gmail' ? message.emailId : message.uidValidity;
  if (!owner || !reminderOwners.includes(owner) || !findable) return undefined;
  return {
    syncOwner: owner,
    id: crypto.randomUUID(),
    subject: message.subject,
    message: { ...messageRef(message), ...(message.emailId && { emailId: message.emailId }) },
  };
}
