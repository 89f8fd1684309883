import type { MailAccount } from '../../shared/accounts/account.ts';
import type { CarryMailbox } from '../accounts/released-mailbox.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** Keeps what is stored and waits in mailboxes that the sync service signed in to, and that open with a password now. */
export function carryReopened(
  profile: ProfileDocument,
  before: readonly MailAccount[],
  carryMailbox: CarryMailbox,
): void {
  for (const former of before) {
    const now = profile.accounts.find(({ id }) => id === former.id);
    if (former.cloudConnection && now && !now.cloudConnection) carryMailbox(profile, former, now);
  }
}
