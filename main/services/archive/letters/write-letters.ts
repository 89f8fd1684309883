import { closeSync, fsync, mkdirSync, openSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '../../../../shared/user-error.ts';
import { fileKey } from '../store/archive-keys.ts';
import { messageFilePath } from '../store/message-files.ts';
import { sealFrame } from '../store/message-frames.ts';
import type { LetterOptions } from './letters.ts';

/** A letter that fits into one frame, with the staged name of its file. */
export type NewLetter = { blob: string; messageId: string; content: Uint8Array };

/**
 * Writes letters together, because the disk takes hardly longer to keep many small files than one. After a failure some
 * of the files may be there.
 */
export async function writeLetters(
  { directory, keys }: LetterOptions,
  letters: readonly NewLetter[],
): Promise<void> {
  const open: number[] = [];
  try {
    for (const { blob, messageId, content } of letters) {
      const file = createFile(messageFilePath(directory, blob, '.tmp'));
      open.push(file);
      const key = fileKey(keys, blob);
      writeFileSync(file, sealFrame(key, 0, messageId, content));
      key.fill(0);
    }
    // Only now, and all at once: one takes the others along.
    const flushed = await Promise.allSettled(open.map((file) => flush(file)));
    const failure = flushed.find((result) => result.status === 'rejected');
    if (failure) throw failure.reason;
  } finally {
    for (const file of open) closeSync(file);
  }
  for (const { blob } of letters) {
    renameSync(messageFilePath(directory, blob, '.tmp'), messageFilePath(directory, blob, '.enc'));
  }
}

const flush = promisify(fsync);

function createFile(path: string): number {
  try {
    return openSync(path, 'wx', 0o600);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    return openSync(path, 'wx', 0o600);
  }
}
