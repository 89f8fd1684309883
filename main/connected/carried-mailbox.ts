import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { hasSameLetters } from '../accounts/mailbox-identity.ts';
import { carryCopy } from '../archive/carried-copies.ts';
import { carryQueuedChanges, carryToOtherServer } from '../changes/carried-changes.ts';
import { carryReminders, carryRemindersToOtherServer } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { carrySettings } from '../settings/carried-settings.ts';

/**
 * Keeps the stored letters, queued changes and reminders when the same mailbox on the same server is only signed in to in
 * another way. On another one only changes and reminders may still find their letters. Its settings stay in any case.
 */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  carrySettings(profile, before, after);
  if (!hasSameLetters(before, after)) {
    carryToOtherServer(profile, before, after);
    carryRemindersToOtherServer(profile, before, after);
    return;
  }
  carryCopy(profile, before, after);
  carryQueuedChanges(profile, before, after);
  // Letters that were read over the Gmail interface can't be found by their numbers there.
  if (isManagedGmail(after) || !isManagedGmail(before)) carryReminders(profile, before, after);
}
