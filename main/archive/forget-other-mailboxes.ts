import { hasSameLetters, mailboxNames } from '../accounts/mailbox-identity.ts';
import { runEach } from '../kit/waiting/run-each.ts';
import type { ProfileFollower } from '../profile/profile-store.ts';
import type { OfflineMail } from './store/offline-mail.ts';

/** Deletes the saved opened messages of accounts that now have another mailbox. The archive detects this by itself. */
export function forgetOtherMailboxes(offlineMail: Pick<OfflineMail, 'removeAccount'>): ProfileFollower {
  return (before, after) => {
    if (before.accounts === after.accounts) return;
    const now = new Map(after.accounts.map((account) => [account.id, account]));
    const others = before.accounts.filter((account) => {
      const present = now.get(account.id);
      if (!present) return false;
      // The sync service doesn't identify some mailboxes. Without an identity, a connected account keeps its
      // messages. If it is signed in to directly, they are deleted, because it may be another mailbox.
      const areNamed = [account, present].every((one) => mailboxNames(one).length > 0);
      return (areNamed || !present.cloudConnection) && !hasSameLetters(account, present);
    });
    const removal = (id: string) => () => offlineMail.removeAccount(id);
    return runEach(others.map(({ id }) => removal(id)));
  };
}
