import type { CarryMailbox } from '../../accounts/released-mailbox.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type IncomingAccounts, mergeLocalAccounts } from './account-auto-sync.ts';

/** Stores incoming accounts. Letters and queued changes stay with a mailbox whose sign-in or server changes. */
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
