import type { CarryMailbox } from '../accounts/released-mailbox.ts';
import { sameJson } from '../kit/json-document.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { type IncomingAccounts, mergeLocalAccounts } from './account-auto-sync.ts';

/**
 * Takes over accounts from elsewhere. The stored letters and queued changes of a mailbox stay with it when another computer has
 * given it a new login or server.
 */
export function takeAccounts(
  profile: ProfileDocument,
  incoming: IncomingAccounts,
  carryMailbox: CarryMailbox,
): void {
  const before = profile.accounts;
  profile.accounts = mergeLocalAccounts(before, incoming);
  for (const former of before) {
    const now = profile.accounts.find(({ id }) => id === former.id);
    if (now && !now.cloudConnection && !sameJson(now, former)) carryMailbox(profile, former, now);
  }
}
