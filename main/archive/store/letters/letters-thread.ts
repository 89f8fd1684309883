import { workerData } from 'node:worker_threads';
import { serveThread } from '../threads/serve-thread.ts';
import { createLetterReading, type StoredLetter } from './letter-reading.ts';
import { createLetterSearch } from './letter-search.ts';
import type { LetterOptions } from './letters.ts';
import { ANY_WORD, type WordFilter, wordFilter } from './word-filter.ts';
import { type NewLetter, writeLetters } from './write-letters.ts';

const options = workerData as LetterOptions;
serveThread(() => {
  const read = createLetterReading(options);
  return {
    write: (letters: readonly NewLetter[], contents: Uint8Array) => writeLetters(options, letters, contents),
    search: createLetterSearch(read),
    async readWords(letters: readonly StoredLetter[]): Promise<WordFilter[]> {
      const filters: WordFilter[] = [];
      for (const letter of letters) filters.push(await read(letter).then(wordFilter, () => ANY_WORD));
      return filters;
    },
  };
});
