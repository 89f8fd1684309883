import type { UserError } from '../../shared/user-error.ts';
import { isDamagedDatabase } from '../archive/store/archive-error.ts';
import { sqliteCode } from '../kit/storage-failure.ts';
import { gmailError } from './gmail-errors.ts';

/** A number that is free by the count is taken. */
const SQLITE_CONSTRAINT = 19;

export const indexDamaged = (text: string, cause?: unknown): UserError =>
  Object.assign(gmailError(text, 'GMAIL_INDEX_ENCRYPTION', cause), { isDamage: true });

/** Whether the file will never be any good again. A full disk and a locked keyring pass. */
export function isIndexDamage(error: unknown): boolean {
  const isOfDatabase = isDamagedDatabase(error) || sqliteCode(error) === SQLITE_CONSTRAINT;
  return isOfDatabase || (error instanceof Error && 'isDamage' in error);
}
