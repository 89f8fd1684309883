import { isDeepStrictEqual } from 'node:util';
import type { MailAccount } from '../../shared/accounts/account.ts';
import { withoutAccountGrant } from '../accounts/mail-account.ts';
import type { ProfileFollower } from '../profile/profile-store.ts';
import type { KeptConnections } from './imap/kept-connections.ts';

/** Ends the connections of accounts that are gone, or have another server, password or way to sign in. */
export function forgetConnections(connections: Pick<KeptConnections, 'forget'>): ProfileFollower {
  return (before, after) => {
    if (before.accounts === after.accounts) return;
    const now = new Map(after.accounts.map((account) => [account.id, account]));
    for (const account of before.accounts) {
      const same = now.get(account.id);
      if (!same || !isDeepStrictEqual(signInOf(account), signInOf(same))) connections.forget(account.id);
    }
  };
}

/** A renewed token is no other way to sign in. */
const signInOf = (account: MailAccount) => [withoutAccountGrant(account), account.cloudConnection];
