import type { MailAccount } from '../../shared/accounts/account.ts';
import type { CarryMailbox } from '../accounts/released-mailbox.ts';
import { sameJson } from '../kit/json-document.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** Keeps the stored letters and queued changes of mailboxes that another computer has given a new login or server. */
export function carryChanged(
  profile: ProfileDocument,
  before: readonly MailAccount[],
  carryMailbox: CarryMailbox,
): void {
  for (const former of before) {
    const now = profile.accounts.find(({ id }) => id === former.id);
    if (now && !now.cloudConnection && !sameJson(now, former)) carryMailbox(profile, former, now);
  }
}
