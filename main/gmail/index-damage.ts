import type { UserError } from '../../shared/user-error.ts';
import { isDamagedDatabase } from '../archive/store/archive-error.ts';
import { sqliteCode } from '../kit/files/storage-failure.ts';
import { gmailError } from './gmail-errors.ts';

/** The index contains a number that its counter still treats as free. */
const SQLITE_CONSTRAINT = 19;

export const indexDamaged = (text: string, cause?: unknown): UserError =>
  Object.assign(gmailError(text, 'GMAIL_INDEX_ENCRYPTION', cause), { isDamage: true });

/** Whether the file is damaged for good, unlike a full disk or a locked keyring. */
export function isIndexDamage(error: unknown): boolean {
  const isOfDatabase = isDamagedDatabase(error) || sqliteCode(error) === SQLITE_CONSTRAINT;
  return isOfDatabase || (error instanceof Error && 'isDamage' in error);
}
