import type { StoredLetter } from '../stored-letter.ts';
import { createBriefThread } from '../threads/brief-thread.ts';
import type { LetterOptions } from './letter-options.ts';
import type { WordFilter } from './word-filter.ts';
import type { NewLetter, WrittenLetter } from './write-letters.ts';

type LetterOperations = {
  /** Writes letters of one frame under their staged names. Returns preview and word filter by `blob`. */
  write(
    options: LetterOptions,
    letters: readonly NewLetter[],
    contents: Uint8Array,
  ): Promise<Map<string, WrittenLetter>>;
  /** Returns the text around each letter's first match; empty without one, null if the letter is unreadable. */
  search(options: LetterOptions, letters: readonly StoredLetter[], query: string): Promise<(string | null)[]>;
  readWords(options: LetterOptions, letters: readonly StoredLetter[]): Promise<WordFilter[]>;
};

export type Letters = ReturnType<typeof createLetters>;

/** Searched texts stay in memory this long, because the next search needs them again. */
export const TEXTS_KEPT_MS = 60_000;
const KEPT_AFTER_WRITING_MS = 10_000;

/** One thread serves all archives, because each takes up to 40 MB of memory. */
const thread = createBriefThread<LetterOperations>(new URL('./letters-thread.ts', import.meta.url));
const users = new Set<LetterOptions>();

/** Writes and searches many message files at once, in a separate thread. */
export function createLetters(options: LetterOptions) {
  users.add(options);
  return {
    write: (letters: readonly NewLetter[], contents: Uint8Array) =>
      thread.use(KEPT_AFTER_WRITING_MS, (ask) => ask('write', options, letters, contents)),

    readWords: (letters: readonly StoredLetter[]) =>
      thread.use(KEPT_AFTER_WRITING_MS, (ask) => ask('readWords', options, letters)),

    search: (letters: readonly StoredLetter[], query: string) =>
      thread.use(TEXTS_KEPT_MS, (ask) => ask('search', options, letters, query)),

    /** Closing the last archive ends the thread. */
    async close(): Promise<void> {
      if (users.delete(options) && users.size === 0) await thread.end();
    },
  };
}
