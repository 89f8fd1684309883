import type { MessageRef } from '../mail/message.ts';

/** The owner of reminders that are kept on this computer. Any other owner is a sync user. */
export const LOCAL_MAIL_REMINDER_SCOPE = ':local';

/** The position of a reminder's message. */
export type MailReminderLocator = { connectionId: string; folder: string; methodEpoch?: number } & (
  | { kind: 'imap'; uid: number; uidValidity: string }
  | { kind: 'gmail'; emailId: string }
);

/** What identifies a reminder whose notice was clicked. */
export type ReminderNotice = { syncOwner: string; id: string };

export type MailReminder = {
  id: string;
  /** Increases with every change. */
  revision: number;
  /** ISO 8601 in UTC. */
  dueAt: string;
  status: 'pending' | 'due' | 'completed';
  locator: MailReminderLocator;
  subject?: string;
  /** The message was marked unread when the reminder became due. */
  unreadMarked?: true;
  unreadMarkedAt?: string;
};

export type RemindedMessage = MessageRef & { emailId?: string };
