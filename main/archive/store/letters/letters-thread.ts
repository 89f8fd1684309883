import { workerData } from 'node:worker_threads';
import { serveThread } from '../threads/serve-thread.ts';
import { createLetterSearch } from './letter-search.ts';
import type { LetterOptions } from './letters.ts';
import { type NewLetter, writeLetters } from './write-letters.ts';

const options = workerData as LetterOptions;
serveThread(() => ({
  write: (letters: readonly NewLetter[], contents: Uint8Array) => writeLetters(options, letters, contents),
  search: createLetterSearch(options),
}));
