import type { MailAccount } from '../../../shared/accounts/account.ts';
import { mailboxIdentity } from '../../accounts/mailbox-identity.ts';
import { sameMethodEpoch, withMethodEpoch } from '../../mail/access/method-reference.ts';

/** Marks every record of a copy with the mailbox and sign-in method it was made for. */
export type CopyMark = {
  /** The mailbox id from `mailboxIdentity`. */
  mailboxId: string;
  /** Missing while the account still has its first sign-in method. */
  methodEpoch?: number;
};

/** Returns the mark for copies that are begun now. */
export function copyMark(account: MailAccount): CopyMark {
  return withMethodEpoch({ mailboxId: mailboxIdentity(account) }, account.cloudConnection?.methodEpoch);
}

/** Shown for copies that were made under an earlier sign-in method and are kept unchanged. */
export const preservedMethodArchive =
  'Способ входа изменился. Прежняя офлайн-копия сохранена, её обновление приостановлено.';

/** Returns true if a stored record was made under another sign-in method of the connected mailbox. */
export function archiveMethodChanged(
  account: MailAccount,
  record?: { methodEpoch?: number | undefined } | null,
): boolean {
  const epoch = account.cloudConnection?.methodEpoch ?? 0;
  return epoch > 0 && !sameMethodEpoch(record ?? {}, epoch);
}
