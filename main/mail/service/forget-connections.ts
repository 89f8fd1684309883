import { signInKey } from '../../accounts/mailbox-identity.ts';
import type { ProfileFollower } from '../../profile/profile-store.ts';
import type { KeptConnections } from '../imap/kept-connections.ts';

/** Closes the connections of accounts that were removed or whose server, password or sign-in method has changed. */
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
