/*
 * Serves the letter operations inside the worker thread: writing, searching and building word
 * filters. Searches and filters share one reader and thus its buffer.
 */
import type { StoredLetter } from '../stored-letter.ts';
import { serveThread } from '../threads/serve-thread.ts';
import type { LetterOptions } from './letter-options.ts';
import { createLetterReading } from './letter-reading.ts';
import { createLetterSearch } from './letter-search.ts';
import { ANY_WORD, type WordFilter, wordFilter } from './word-filter.ts';
import { writeLetters } from './write-letters.ts';

serveThread(() => {
  const read = createLetterReading();
  return {
    write: writeLetters,
    search: createLetterSearch(read),
    async readWords(options: LetterOptions, letters: readonly StoredLetter[]): Promise<WordFilter[]> {
      const filters: WordFilter[] = [];
      for (const letter of letters) {
        // A failed read still adds an entry, so filters keep the order of `letters`, and searches
        // don't rule the letter out.
        filters.push(await read(options, letter).then(wordFilter, () => ANY_WORD));
      }
      return filters;
    },
  };
});
