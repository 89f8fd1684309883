import { errorCode } from '../../../shared/user-error.ts';

/** A damaged record of a folder counts as none: the next pass writes it anew and keeps the letters that are there. */
export async function intactRecord<Value>(record: Promise<Value>): Promise<Value | null> {
  try {
    return await record;
  } catch (error) {
    if (errorCode(error) === 'ARCHIVE_CORRUPT') return null;
    throw error;
  }
}
