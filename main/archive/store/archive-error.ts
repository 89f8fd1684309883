import { errorCode, UserError } from '../../../shared/user-error.ts';
import { sqliteCode } from '../../kit/files/storage-failure.ts';

export const DAMAGED_RECORD = 'Не удалось проверить данные локального архива.';
export const DAMAGED_MESSAGE_RECORD = 'Некорректные данные письма в архиве.';
const SQLITE_FULL = 13;
const SQLITE_READONLY = 8;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

export function archiveCorrupt(message: string, cause?: unknown): UserError {
  return new UserError(message, { code: 'ARCHIVE_CORRUPT', cause });
}

export function archiveIncomplete(message: string): UserError {
  return new UserError(message, { code: 'ARCHIVE_INCOMPLETE' });
}

export function archiveCancelled(): UserError {
  return new UserError('Загрузка письма отменена.', { code: 'ARCHIVE_CANCELLED' });
}

export function archiveClosed(): UserError {
  return new UserError('Локальный архив закрыт.', { code: 'ARCHIVE_CLOSED' });
}

/** The disk has no room for more mail. */
export class ArchiveDiskLowError extends UserError {
  /** The free space a retry needs; undefined when unknown. */
  readonly requiredFreeBytes: number | undefined;

  constructor({ requiredFreeBytes, cause }: { requiredFreeBytes?: number; cause?: unknown } = {}) {
    super('Недостаточно места для загрузки почты. Освободите место на диске, где хранится локальный архив.', {
      code: 'ARCHIVE_DISK_LOW',
      cause,
    });
    this.requiredFreeBytes = requiredFreeBytes;
  }
}

/** Turns the error of a full disk or database into an `ArchiveDiskLowError`. Returns any other error unchanged. */
export function diskLowOr(error: unknown): unknown {
  return isDiskFull(error) ? new ArchiveDiskLowError({ cause: error }) : error;
}

export function isDiskFull(error: unknown): boolean {
  const code = errorCode(error);
  return code === 'ENOSPC' || code === 'SQLITE_FULL' || sqliteCode(error) === SQLITE_FULL;
}

/** True when the whole database is damaged, not only one record or message file. */
export function isDamagedDatabase(error: unknown): boolean {
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(sqliteCode(error) ?? 0);
}

export const isReadOnly = (error: unknown): boolean => sqliteCode(error) === SQLITE_READONLY;
