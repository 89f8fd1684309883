import type { MessageRef } from '../mail/message.ts';

/** The owner of reminders that are kept on this computer. Every other owner is a sync user. */
export const LOCAL_MAIL_REMINDER_SCOPE = ':local';

/** Where the message of a reminder is. */
export type MailReminderLocator = { connectionId: string; folder: string; methodEpoch?: number } & (
  | { kind: 'imap'; uid: number; uidValidity: string }
  | { kind: 'gmail'; emailId: string }
);

export type MailReminder = {
  id: string;
  /** Rises with every change. */
  revision: number;
  /** ISO 8601 in UTC. */
  dueAt: string;
  status: 'pending' | 'due' | 'completed';
  locator: MailReminderLocator;
  subject?: string;
  /** The message was marked unread when its time came. */
  unreadMarked?: true;
  unreadMarkedAt?: string;
};

export type RemindedMessage = MessageRef & { emailId?: string };
