import type { MailAccount } from '../../../shared/accounts/account.ts';
import { mailboxIdentity } from '../../accounts/mailbox-identity.ts';
import { sameMethodEpoch, withMethodEpoch } from '../../mail/method-reference.ts';

/** What every record of a copy carries, so that it is known for which mailbox and sign-in method it was made. */
export type CopyMark = {
  /** The mailbox, as `mailboxIdentity` names it. */
  mailboxId: string;
  /** Only when the sign-in method has changed before. */
  methodEpoch?: number;
};

/** The mark of copies that are begun now. */
export function copyMark(account: MailAccount): CopyMark {
  return withMethodEpoch({ mailboxId: mailboxIdentity(account) }, account.cloudConnection?.methodEpoch);
}

/** Stands wherever a copy made under an earlier sign-in method stays as it is. */
export const preservedMethodArchive =
  'Способ входа изменился. Прежняя офлайн-копия сохранена, её обновление приостановлено.';

/** Whether a stored record comes from another sign-in method of the connected mailbox than the present one. */
export function archiveMethodChanged(
  account: MailAccount,
  record?: { methodEpoch?: number | undefined } | null,
): boolean {
  const epoch = account.cloudConnection?.methodEpoch ?? 0;
  return epoch > 0 && !sameMethodEpoch(record ?? {}, epoch);
}
