import { readFileSync, statSync } from 'node:fs';
import { Readable } from 'node:stream';
import { type LetterSource, readArchivedText } from '../../../mail/letter/parse-mail.ts';
import { matchSnippet, normalizeText, searchMatcher } from '../../../mail/search-snippet.ts';
import { fileKey } from '../archive-keys.ts';
import { createMessageFiles, messageFilePath } from '../message-files.ts';
import { decryptedBytes, FRAME_BYTES, openFrame } from '../message-frames.ts';
import { type LetterOptions, SEARCHING_THREADS, TEXTS_KEPT_MS } from './letters.ts';

export type StoredLetter = { blob: string; messageId: string };

/** In UTF-16 code units. The texts are only ever in memory. */
const MAX_KEPT = (32 * 1024 * 1024) / SEARCHING_THREADS;

/**
 * Looks for words in the texts of stored letters. Those read last are kept for some minutes, because the next search
 * needs them again. A letter that can't be read gives null.
 */
export function createLetterSearch({ directory, keys }: LetterOptions) {
  const files = createMessageFiles(directory);
  const kept = new Map<string, string>();
  let length = 0;
  let forgetting: NodeJS.Timeout | undefined;

  function forgetLater(): void {
    clearTimeout(forgetting);
    forgetting = setTimeout(() => {
      kept.clear();
      length = 0;
    }, TEXTS_KEPT_MS).unref();
  }

  function open({ blob, messageId }: StoredLetter): LetterSource {
    const path = messageFilePath(directory, blob, '.enc');
    const size = decryptedBytes(statSync(path).size);
    if (size > FRAME_BYTES)
      return Readable.from(files.read(keys, blob, messageId, size), { objectMode: false });
    // Nobody waits for this thread, and reading in one go takes a third of the time.
    return openFrame(fileKey(keys, blob), 0, messageId, readFileSync(path));
  }

  async function textOf(letter: StoredLetter): Promise<string> {
    const { blob } = letter;
    const known = kept.get(blob);
    if (known !== undefined) return known;
    const source = open(letter);
    const text = normalizeText(await readArchivedText(source));
    // Another search may have read it meanwhile; counted twice, it would push out others for nothing.
    if (kept.has(blob)) return text;
    kept.set(blob, text);
    length += text.length;
    for (const [oldest, { length: oldLength }] of kept) {
      if (length <= MAX_KEPT) break;
      kept.delete(oldest);
      length -= oldLength;
    }
    return text;
  }

  return async (letters: readonly StoredLetter[], query: string): Promise<(string | null)[]> => {
    const matcher = searchMatcher(query);
    if (!matcher) return letters.map(() => '');
    forgetLater();
    const find = async (letter: StoredLetter) => {
      const text = await textOf(letter);
      return matcher.test(text) ? matchSnippet(text, matcher) : '';
    };
    return Promise.all(letters.map((letter) => find(letter).catch(() => null)));
  };
}
