import { matchSnippet, normalizeText, searchMatcher } from '../../../mail/list/search-snippet.ts';
import type { StoredLetter } from '../stored-letter.ts';
import type { LetterOptions } from './letter-options.ts';
import type { createLetterReading } from './letter-reading.ts';
import { TEXTS_KEPT_MS } from './letters.ts';

/** `query`: the last query that used this text. */
type KeptText = { text: string; query: string };

/** In UTF-16 code units. The texts are never written to disk. */
const MAX_KEPT = 4 * 1024 * 1024;

/** Searches stored texts, with a cache for the next search. The result is null for an unreadable letter. */
export function createLetterSearch(read: ReturnType<typeof createLetterReading>) {
  const kept = new Map<string, KeptText>();
  let length = 0;
  let forgetting: NodeJS.Timeout | undefined;

  function forgetLater(): void {
    clearTimeout(forgetting);
    forgetting = setTimeout(() => {
      kept.clear();
      length = 0;
    }, TEXTS_KEPT_MS).unref();
  }

  function keep(blob: string, text: string, query: string): void {
    length += text.length - (kept.get(blob)?.text.length ?? 0);
    kept.delete(blob);
    kept.set(blob, { text, query });
    while (length > MAX_KEPT) {
      const [oldest = blob] = kept.keys();
      // The next search reads in the same order, so the texts read first now are more useful than the last ones.
      const dropped = kept.get(oldest)?.query === query ? blob : oldest;
      length -= kept.get(dropped)?.text.length ?? 0;
      kept.delete(dropped);
    }
  }

  return async (
    options: LetterOptions,
    letters: readonly StoredLetter[],
    query: string,
  ): Promise<(string | null)[]> => {
    const matcher = searchMatcher(query);
    if (!matcher) return letters.map(() => '');
    forgetLater();
    const find = async (letter: StoredLetter) => {
      const text = kept.get(letter.blob)?.text ?? normalizeText(await read(options, letter));
      keep(letter.blob, text, query);
      return matcher.test(text) ? matchSnippet(text, matcher) : '';
    };
    const found: (string | null)[] = [];
    for (const letter of letters) found.push(await find(letter).catch(() => null));
    return found;
  };
}
