import { hasSameLetters, mailboxNames } from '../accounts/mailbox-identity.ts';
import { runEach } from '../kit/run-each.ts';
import type { ProfileFollower } from '../profile/profile-store.ts';
import type { OfflineMail } from './store/offline-mail.ts';

/** Deletes what was kept of opened letters when an account has another mailbox now. The archive finds that out itself. */
export function forgetOtherMailboxes(offlineMail: Pick<OfflineMail, 'removeAccount'>): ProfileFollower {
  return (before, after) => {
    if (before.accounts === after.accounts) return;
    const now = new Map(after.accounts.map((account) => [account.id, account]));
    const others = before.accounts.filter((account) => {
      const present = now.get(account.id);
      if (!present) return false;
      // Of some mailboxes the sync service doesn't tell which they are. Who signs in here afterwards may be somebody else.
      const areNamed = [account, present].every((one) => mailboxNames(one).length > 0);
      return (areNamed || !present.cloudConnection) && !hasSameLetters(account, present);
    });
    const removal = (id: string) => () => offlineMail.removeAccount(id);
    return runEach(others.map(({ id }) => removal(id)));
  };
}
