import type { ReminderNotice } from '../bridge/desktop-bridge.ts';
import { operation } from '../bridge/operation.ts';
import type { MessageRef } from '../mail/message.ts';

/** A reminder belongs to the sync user, or to this computer under the owner ":local". */
export const reminderOperations = {
  /** Answers where the reminder's message is now. */
  openMailReminder: operation<ReminderNotice, MessageRef>(),
  createMailReminder: operation<
    ReminderNotice & { subject: string; message: MessageRef & { emailId?: string }; dueAt: string },
    void
  >(),
};
