import type { MailAccount } from '../../../shared/accounts/account.ts';
import { sameMethodEpoch } from '../../mail/method-reference.ts';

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
