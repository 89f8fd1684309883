import { closeSync, fsync, mkdirSync, openSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '../../../../shared/user-error.ts';
import { moveOver } from '../../../kit/files/held-files.ts';
import { readArchivedText } from '../../../mail/letter/parse-mail.ts';
import { previewOf } from '../../../mail/list/mail-preview.ts';
import { fileKey } from '../archive-keys.ts';
import { messageFilePath, shareFile } from '../message-files.ts';
import { sealFrame } from '../message-frames.ts';
import type { StoredLetter } from '../stored-letter.ts';
import type { LetterOptions } from './letter-options.ts';
import { ANY_WORD, type WordFilter, wordFilter } from './word-filter.ts';

/** A letter that fits into one frame, with the staged name of its file. */
export type NewLetter = {
  blob: string;
  messageId: string;
  size: number;
  /** A stored letter with the same contents. */
  same?: StoredLetter | undefined;
};
/** Data about a letter's text that is stored besides the letter. */
type WrittenText = { preview: string; words: WordFilter };
/** `same`: the stored letter whose file is shared. */
export type WrittenLetter = WrittenText & Pick<NewLetter, 'same'>;

/**
 * Writes letters together, because flushing many small files at once takes hardly longer than flushing one.
 * `contents` holds them one after another. Returns the preview and word filter of each, by `blob`. After a failure,
 * some of the files may exist.
 */
export async function writeLetters(
  { directory, keys }: LetterOptions,
  letters: readonly NewLetter[],
  contents: Uint8Array,
): Promise<Map<string, WrittenLetter>> {
  const open: number[] = [];
  const written: Promise<[string, WrittenLetter]>[] = [];
  let start = 0;
  try {
    for (const { blob, messageId, size, same: stored } of letters) {
      const content = contents.subarray(start, start + size);
      start += size;
      const same = stored && (await shareFile(directory, stored.blob, blob)) ? stored : undefined;
      written.push(readText(content).then((text) => [blob, { ...text, same }]));
      if (same) continue;
      const file = createFile(messageFilePath(directory, blob, '.tmp'));
      open.push(file);
      const key = fileKey(keys, blob);
      writeFileSync(file, sealFrame(key, 0, messageId, content));
    }
    // Flush all files at once at the end: the disk then writes them together.
    const flushed = await Promise.allSettled(open.map((file) => flush(file)));
    const failure = flushed.find((result) => result.status === 'rejected');
    if (failure) throw failure.reason;
  } finally {
    for (const file of open) closeSync(file);
  }
  for (const { blob } of letters) {
    const [from, to] = [messageFilePath(directory, blob, '.tmp'), messageFilePath(directory, blob, '.enc')];
    await moveOver(from, to, { move: renameSync });
  }
  return new Map(await Promise.all(written));
}

const flush = promisify(fsync);

function readText(content: Uint8Array): Promise<WrittenText> {
  return readArchivedText(content).then(
    (text) => ({ preview: previewOf(text), words: wordFilter(text) }),
    // The letter can't be parsed.
    () => ({ preview: '', words: ANY_WORD }),
  );
}

function createFile(path: string): number {
  try {
    return openSync(path, 'wx', 0o600);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    return openSync(path, 'wx', 0o600);
  }
}
