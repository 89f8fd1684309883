import type { MessageRef } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

export type MailReminderNotice = {
  syncOwner: string;
  id: string;
  subject?: string;
  /** The message that was just marked as unread. */
  message?: MessageRef;
  showNative: boolean;
  refreshMailbox: boolean;
};

/** The functions and state for one check of due reminders. */
export type ReminderPoll = {
  notify(notice: MailReminderNotice): unknown;
  isCurrent(): boolean;
  canNotify(profile: ProfileDocument): boolean;
};
