import type { MailReminderNotice } from '../notices/desktop-notices.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** The functions and state for one check of due reminders. */
export type ReminderPoll = {
  notify(notice: MailReminderNotice): unknown;
  isCurrent(): boolean;
  canNotify(profile: ProfileDocument): boolean;
};
