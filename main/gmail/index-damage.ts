import type { UserError } from '../../shared/user-error.ts';
import { sqliteCode } from '../archive/store/archive-error.ts';
import { gmailError } from './gmail-errors.ts';

/** SQLITE_CORRUPT, SQLITE_NOTADB, and SQLITE_CONSTRAINT: a number that is free by the count is taken. */
const DAMAGED_DATABASE: readonly unknown[] = [11, 26, 19];

export const indexDamaged = (text: string, cause?: unknown): UserError =>
  Object.assign(gmailError(text, 'GMAIL_INDEX_ENCRYPTION', cause), { isDamage: true });

/** Whether the file will never be any good again. A full disk and a locked keyring pass. */
export function isIndexDamage(error: unknown): boolean {
  return DAMAGED_DATABASE.includes(sqliteCode(error)) || (error instanceof Error && 'isDamage' in error);
}
