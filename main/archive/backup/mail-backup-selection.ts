import { MAIL_BACKUP_MAX } from '../../../shared/archive/mail-backup.ts';
import { isFolderPath, isUid, isUidValidity, type MessageRef } from '../../../shared/mail/message.ts';
import { isRecord } from '../../../shared/records.ts';
import { isLine } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';

/** Groups the selected messages by folder version and keeps their order. */
export function groupSelection(messages: unknown): MessageRef[][] {
  if (!Array.isArray(messages) || messages.length < 1 || messages.length > MAIL_BACKUP_MAX) {
    throw new UserError('Выберите от 1 до 1000 писем на один файл.');
  }
  if (!messages.every(isSelectable)) throw new UserError('Обновите список писем и повторите экспорт.');
  const place = ({ accountId, folder, uidValidity, methodEpoch }: MessageRef) =>
    JSON.stringify([accountId, folder, uidValidity, methodEpoch]);
  const groups = [...Map.groupBy(messages, place).values()];
  if (groups.some((group) => new Set(group.map(({ uid }) => uid)).size < group.length)) {
    throw new UserError('В списке для экспорта повторяется письмо.');
  }
  return groups;
}

function isSelectable(value: unknown): value is MessageRef {
  if (!isRecord(value)) return false;
  const { accountId, folder, uid, uidValidity, methodEpoch } = value;
  return (
    isLine(accountId, 128) &&
    accountId !== '' &&
    isFolderPath(folder) &&
    isUid(uid) &&
    isUidValidity(uidValidity) &&
    (methodEpoch === undefined || (Number.isSafeInteger(methodEpoch) && Number(methodEpoch) >= 0))
  );
}
