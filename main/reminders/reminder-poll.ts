import type { MessageRef } from '../../shared/mail/message.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

export type MailReminderNotice = {
  syncOwner: string;
  id: string;
  subject?: string;
  /** A message that was just marked unread. */
  message?: MessageRef;
  showNative: boolean;
  refreshMailbox: boolean;
};

/** One look at the reminders that have come due. */
export type ReminderPoll = {
  notify(notice: MailReminderNotice): unknown;
  isCurrent(): boolean;
  canNotify(profile: ProfileDocument): boolean;
};
