import type { ScheduledMailItem } from '../../../shared/compose/scheduled-mail.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { serviceNow } from '../../sync/service-clock.ts';

/** A confirmation that has not come by then, with a try every half minute, will not come. */
const TRANSFER_GRACE_MS = 5 * 60_000;

/**
 * Neither side would ever send this letter: the mailbox it was to move to is no longer there, or its time has passed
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

/** Gives a letter back that can't be moved to the service for certain. */
export function stopTransfer(item: ScheduledMailItem): void {
  delete item.cloudTransfer;
  item.status = 'attention';
  item.note =
    'Перенос отправки требует проверки. Проверьте очередь Sync и папку «Отправленные» перед повтором.';
}
