import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service/service-clock.ts';

/** The confirmation is requested every half minute. If it is missing after this time, it will never come. */
const TRANSFER_GRACE_MS = 5 * 60_000;

/**
 * Returns whether nobody will send this letter: the mailbox that it was to move to is gone, or its time has passed
 * without a confirmation. Only the user can find out whether the service has sent it.
 */
export function isStranded({ accounts }: ProfileDocument, item: ScheduledMailItem): boolean {
  const { cloudTransfer, accountId, sendAt } = item;
  if (!cloudTransfer) return false;
  const connection = accounts.find(({ id }) => id === accountId)?.cloudConnection;
  const isSameMailbox =
    connection?.id === cloudTransfer.connectionId && connection.ownerId === cloudTransfer.ownerId;
  return !isSameMailbox || Date.parse(sendAt) + TRANSFER_GRACE_MS < serviceNow();
}

/** Ends a move to the service with an unknown result. The user has to check it. */
export function stopTransfer(item: ScheduledMailItem): void {
  delete item.cloudTransfer;
  item.status = 'attention';
  item.note =
    'Перенос отправки требует проверки. Проверьте очередь Sync и папку «Отправленные» перед повтором.';
}
