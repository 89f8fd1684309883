import { operation } from '../bridge/operation.ts';
import type { MailReminder, RemindedMessage, ReminderNotice } from './mail-reminder.ts';

/** `revision` is the one that the page last saw. */
type ReminderVersion = ReminderNotice & { revision: number };

export const reminderOperations = {
  listMailReminders: operation<{ syncOwner: string }, MailReminder[]>(),
  createMailReminder: operation<
    ReminderNotice & { subject?: string; message: RemindedMessage; dueAt: string },
    MailReminder
  >(),
  updateMailReminder: operation<ReminderVersion & ({ completed: true } | { dueAt: string }), MailReminder>(),
  deleteMailReminder: operation<ReminderVersion, void>(),
  /** Returns the current position of the reminder's message. */
  openMailReminder: operation<ReminderNotice, RemindedMessage>(),
};
