import { errorCode } from '../../../shared/user-error.ts';

/** The user's quota may be exhausted before the disk is full. */
export const isOutOfSpace = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes(errorCode(error) ?? '');

export function sqliteCode(error: unknown): number | undefined {
  const isDatabaseError = error instanceof Error && 'errcode' in error && typeof error.errcode === 'number';
  return isDatabaseError ? (error.errcode as number) & 0xff : undefined;
}
