import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { carryCopy } from '../archive/carried-copies.ts';
import { isSameMailbox } from '../archive/store/mailbox-identity.ts';
import { carryQueuedChanges } from '../changes/carried-changes.ts';
import { carryReminders } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/**
 * Keeps the stored letters, queued changes and reminders when only somebody else signs in to the same mailbox on the same
 * server.
 */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  if (!isSameMailbox(before, after)) return;
  carryCopy(profile, before, after);
  carryQueuedChanges(profile, before, after);
  // Over its own interface Gmail has other UIDs.
  if (isManagedGmail(before) === isManagedGmail(after)) carryReminders(profile, before, after);
}
