import { isManagedGmail, type MailAccount } from '../../shared/accounts/account.ts';
import { carryCopy } from '../archive/carried-copies.ts';
import { isSameMailbox } from '../archive/store/mailbox-identity.ts';
import { carryQueuedChanges, tellLostChanges } from '../changes/carried-changes.ts';
import { carryReminders } from '../changes/reminder-places.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/**
 * Keeps the stored letters, queued changes and reminders when only somebody else signs in to the same mailbox on the same
 * server. Under another server name it may be a new home of the mailbox, with other numbers for its letters: the changes look
 * for them there.
 */
export function carryMailbox(profile: ProfileDocument, before: MailAccount, after: MailAccount): void {
  if (!isSameMailbox(before, after)) {
    if (isOwnLogin(after)) carryQueuedChanges(profile, before, after, { isElsewhere: true });
    else tellLostChanges(profile, before, after);
    return;
  }
  carryCopy(profile, before, after);
  carryQueuedChanges(profile, before, after);
  // Letters that were read over the Gmail interface can't be found by their numbers there.
  if (isManagedGmail(after) || !isManagedGmail(before)) carryReminders(profile, before, after);
}

/** Whether the login is that of the address. With another one the letters may be somebody else's. */
function isOwnLogin({ email, username = email }: MailAccount): boolean {
  const [address = '', login] = [email, username].map((name) => name.toLowerCase());
  return login === address || login === address.slice(0, address.lastIndexOf('@'));
}
