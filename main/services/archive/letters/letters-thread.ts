import { workerData } from 'node:worker_threads';
import { serveThread } from '../threads/serve-thread.ts';
import { createLetterSearch } from './letter-search.ts';
import type { LetterOptions } from './letters.ts';
import { writeLetters } from './write-letters.ts';

const options = workerData as LetterOptions;
serveThread(() => ({
  write: (letters: Parameters<typeof writeLetters>[1]) => writeLetters(options, letters),
  search: createLetterSearch(options),
}));
