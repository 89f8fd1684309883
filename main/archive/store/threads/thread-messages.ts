/*
 * Defines the messages that threads exchange, and turns errors into plain objects and back, so
 * that the receiver can restore their kind and codes.
 */
import { errorCode, UserError } from '../../../../shared/user-error.ts';
import { sqliteCode } from '../../../kit/files/storage-failure.ts';
import { archiveCorrupt, DAMAGED_RECORD, isDamagedDatabase } from '../archive-error.ts';

export type ThreadCall = { id: number; name: string; args: unknown[] };
export type ThreadReply = { id: number; value?: unknown; failure?: ThreadFailure };
/** An error sent to another thread keeps its message, but loses its class and code. */
type ThreadFailure = {
  message: string;
  isForUser: boolean;
  code?: string | undefined;
  errcode?: number | undefined;
};

export function packFailure(error: unknown): ThreadFailure {
  const errcode = sqliteCode(error);
  // The message and code come from the archive's own corruption error, but the SQLite number stays
  // that of the original error.
  if (isDamagedDatabase(error)) return { ...packFailure(archiveCorrupt(DAMAGED_RECORD)), errcode };
  const message = error instanceof Error ? error.message : String(error);
  return { message, isForUser: error instanceof UserError, code: errorCode(error), errcode };
}

export function unpackFailure({ message, isForUser, code, errcode }: ThreadFailure): Error {
  // Here both properties are set even if undefined, while a `UserError` gets `errcode` only if
  // there is one.
  if (!isForUser) return Object.assign(new Error(message), { code, errcode });
  return Object.assign(new UserError(message, { code }), errcode !== undefined && { errcode });
}
