import { stat } from 'node:fs/promises';
import { errorCode } from '../../shared/user-error.ts';

/** Undefined only when the file does not exist. Any other failure must never pass for an empty file. */
export async function fileSize(path: string): Promise<number | undefined> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
