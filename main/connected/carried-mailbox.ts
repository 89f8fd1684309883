import type { MailAccount } from '../../shared/accounts/account.ts';
import { carryCopy } from '../archive/carried-copies.ts';
import { mailboxNames } from '../archive/store/mailbox-identity.ts';
import { carryQueuedChanges } from '../changes/carried-changes.ts';
import { carryReminders } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** Keeps the stored letters, queued changes and reminders when only somebody else signs in to the same mailbox on the same server. */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const names = mailboxNames(after);
  if (!mailboxNames(before).some((name) => names.includes(name))) return;
  carryCopy(profile, before, after);
  carryQueuedChanges(profile, before, after);
  carryReminders(profile, before, after);
}
