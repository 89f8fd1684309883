import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import { errorCode } from '../../shared/user-error.ts';

/** Undefined only when the file does not exist. Any other failure must never pass for an empty file. */
export async function fileSize(path: string): Promise<number | undefined> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    // On Windows a whole drive may be away, such as the network folder of a company's user: its files still exist.
    await stat(parse(path).root);
    return undefined;
  }
}
