import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import { errorCode } from '../../../shared/user-error.ts';

/**
 * Returns undefined only if the file doesn't exist. Any other failure is thrown, so that it can't pass for an empty profile.
 */
export async function fileSize(path: string): Promise<number | undefined> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    // On Windows a missing drive, such as a company's network folder, also reports "not found". Its files still exist.
    await stat(parse(path).root);
    return undefined;
  }
}
