import { signInKey } from '../accounts/mailbox-identity.ts';
import type { ProfileFollower } from '../profile/profile-store.ts';
import type { KeptConnections } from './imap/kept-connections.ts';

/** Ends the connections of accounts that are gone, or have another server, password or way to sign in. */
export function forgetConnections(connections: Pick<KeptConnections, 'forget'>): ProfileFollower {
  return (before, after) => {
    if (before.accounts === after.accounts) return;
    const now = new Map(after.accounts.map((account) => [account.id, account]));
    for (const account of before.accounts) {
      const same = now.get(account.id);
      if (!same || signInKey(account) !== signInKey(same)) connections.forget(account.id);
    }
  };
}
