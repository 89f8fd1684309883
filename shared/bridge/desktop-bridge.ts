import type { PublicMailAccount } from '../accounts/account.ts';
import type { BrowserSignInProvider } from '../accounts/presets.ts';
import type { MessageRef, MessageSummary } from '../mail/message.ts';
import type { ReminderNotice } from '../reminders/mail-reminder.ts';
import type { OperationTable } from './operations.ts';
import type { StateSnapshot } from './state-snapshot.ts';

type DueReminder = ReminderNotice & { message?: MessageRef };
/** Parts of the snapshot that are sent to the page when they change, so that it needn't load the whole snapshot. */
export type SnapshotNews = Partial<Pick<StateSnapshot, 'mailMutations' | 'sync'>>;
/** Either the account whose mail has changed, or changed parts of the snapshot. */
export type AccountsChange = SnapshotNews & { accountId?: string };
type Unsubscribe = () => void;

/** Operations that the page calls through the three sign-in wrappers, not by their own names. */
type WrappedOperation = 'connectMailOAuth' | 'reconnectMailOAuth' | 'cancelMailOAuth';

/** The page's global `velmora`. */
export type DesktopBridge = Omit<OperationTable, WrappedOperation> & {
  accountConnectMailOAuth: (provider: BrowserSignInProvider) => Promise<PublicMailAccount>;
  accountReconnectMailOAuth: (accountId: string) => Promise<PublicMailAccount>;
  accountCancelMailOAuth: () => Promise<void>;
  /** A whole percentage from 80 to 125; anything else is ignored. */
  setInterfaceScale(percent: number): void;
  onOpenNotification(listener: (message: MessageSummary) => void): Unsubscribe;
  onOpenMailReminderNotification(listener: (reminder: ReminderNotice) => void): Unsubscribe;
  onMailReminderDue(listener: (reminder: DueReminder) => void): Unsubscribe;
  /** Without a change as argument, the page loads everything again. */
  onAccountsChanged(listener: (change?: AccountsChange) => void): Unsubscribe;
  onMailArchiveChanged(listener: () => void): Unsubscribe;
};

/** An error as the bridge throws it if the page must react to its code. */
export type VelmoraDraftError = { name: 'VelmoraDraftError'; code: string; message: string };
