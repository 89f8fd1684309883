import { errorCode } from '../../../shared/user-error.ts';

/** Treats a damaged folder record as missing. The next pass writes it again and keeps the stored letters. */
export async function intactRecord<Value>(record: Promise<Value>): Promise<Value | null> {
  try {
    return await record;
  } catch (error) {
    if (errorCode(error) === 'ARCHIVE_CORRUPT') return null;
    throw error;
  }
}
