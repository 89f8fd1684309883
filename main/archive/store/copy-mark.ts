import type { MailAccount } from '../../../shared/accounts/account.ts';
import { mailboxIdentity } from './mailbox-identity.ts';

/** What every record of a copy carries, so that it is known for which mailbox and sign-in method it was made. */
export type CopyMark = {
  /** The mailbox, as `mailboxIdentity` names it. */
  mailboxId: string;
  /** Only when the sign-in method has changed before. */
  methodEpoch?: number;
};

/** The mark of copies that are begun now. */
export function copyMark(account: MailAccount): CopyMark {
  const methodEpoch = account.cloudConnection?.methodEpoch ?? 0;
  return { mailboxId: mailboxIdentity(account), ...(methodEpoch > 0 && { methodEpoch }) };
}
