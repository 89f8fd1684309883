import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { hasSameLetters } from '../accounts/mailbox-identity.ts';
import { carryCopy } from '../archive/carried-copies.ts';
import { carryQueuedChanges, carryToOtherServer } from '../changes/carried-changes.ts';
import { carryReminders, carryRemindersToOtherServer } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/**
 * Keeps a mailbox's data when its account gets another sign-in or server. On the same server these are stored letters, queued
 * changes and reminders, on another one only the changes and reminders whose letters can still be found.
 */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  // A new connection gets the mailbox's rules again. If it has none now, the last one's id stays: they are compared once more.
  if (after.cloudConnection) delete profile.mailRulesCloudAccounts?.[after.id];
  // Behind another connection, the Gmail API's letters get other numbers here.
  const isRenumbered = isManagedGmail(before) && isManagedGmail(after);
  if (isRenumbered || !hasSameLetters(before, after)) {
    carryToOtherServer(profile, before, after);
    carryRemindersToOtherServer(profile, before, after);
    return;
  }
  carryCopy(profile, before, after);
  carryQueuedChanges(profile, before, after);
  // Message numbers from the Gmail API are not valid over IMAP.
  if (isManagedGmail(after) || !isManagedGmail(before)) carryReminders(profile, before, after);
}
