import type { MailAccount } from '../../shared/accounts/account.ts';
import { mailboxIdentity, matchesMailboxIdentity } from '../archive/store/mailbox-identity.ts';
import { carryQueuedChanges } from '../changes/carried-changes.ts';
import { carryReminders } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** Keeps the queued changes and reminders when only somebody else signs in to the same mailbox on the same server. */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  const isSame =
    matchesMailboxIdentity(after, mailboxIdentity(before)) ||
    matchesMailboxIdentity(before, mailboxIdentity(after));
  if (!isSame) return;
  carryQueuedChanges(profile, before, after);
  carryReminders(profile, before, after);
}
