import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { hasSameLetters } from '../accounts/mailbox-identity.ts';
import { carryCopy } from '../archive/carried-copies.ts';
import { carryQueuedChanges, carryToOtherServer } from '../changes/carried-changes.ts';
import { carryReminders, carryRemindersToOtherServer } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/**
 * Moves a mailbox's data to its new account. On the same server, stored letters, queued changes and reminders are kept. On
 * another one only changes and reminders are kept, if their letters can still be found. Settings stay with the account's id.
 */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  // A new connection gets the mailbox's rules again. After its end they are compared a last time, so its id is kept.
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
