import { availableParallelism } from 'node:os';
import type { ArchiveKeys } from '../archive-keys.ts';
import { type BriefThread, createBriefThread } from '../threads/brief-thread.ts';
import type { StoredLetter } from './letter-reading.ts';
import type { WordFilter } from './word-filter.ts';
import type { NewLetter, WrittenText } from './write-letters.ts';

export type LetterOptions = {
  /** Of the message files. */
  directory: string;
  keys: ArchiveKeys;
};

type LetterOperations = {
  /** Stores letters of one frame each under their staged names and gives what is kept of their texts, by blob. */
  write(letters: readonly NewLetter[], contents: Uint8Array): Promise<Map<string, WrittenText>>;
  /** The surroundings of the first match in the text of each letter, or the empty text. */
  search(letters: readonly StoredLetter[], query: string): Promise<(string | null)[]>;
  /** The words in the text of each letter. */
  readWords(letters: readonly StoredLetter[]): Promise<WordFilter[]>;
};

export type Letters = ReturnType<typeof createLetters>;

/** Texts of letters that were searched stay in memory this long, because the next search needs them again. */
export const TEXTS_KEPT_MS = 60_000;
const KEPT_AFTER_WRITING_MS = 10_000;
/** Few letters are opened for most searches, and each thread takes memory. */
export const SEARCHING_THREADS = Math.max(1, Math.min(2, availableParallelism() - 1));

/** Writes and searches many message files at once, in threads of their own. */
export function createLetters(options: LetterOptions) {
  const file = new URL('./letters-thread.ts', import.meta.url);
  const threads = Array.from({ length: SEARCHING_THREADS }, () =>
    createBriefThread<LetterOperations>(file, options),
  ) as [BriefThread<LetterOperations>, ...BriefThread<LetterOperations>[]];
  // Always the same thread for a letter, because that one may still know its text.
  const threadOf = ({ blob }: StoredLetter) => Number.parseInt(blob.slice(0, 4), 16) % threads.length;

  return {
    write: (letters: readonly NewLetter[], contents: Uint8Array) =>
      threads[0].use(KEPT_AFTER_WRITING_MS, (ask) => ask('write', letters, contents)),

    readWords: (letters: readonly StoredLetter[]) =>
      threads[0].use(KEPT_AFTER_WRITING_MS, (ask) => ask('readWords', letters)),

    async search(letters: readonly StoredLetter[], query: string): Promise<(string | null)[]> {
      const found = new Map<StoredLetter, string | null>();
      const searches = Array.from(Map.groupBy(letters, threadOf), async ([number, own]) => {
        const snippets = await threads[number]?.use(TEXTS_KEPT_MS, (ask) => ask('search', own, query));
        for (const [index, letter] of own.entries()) found.set(letter, snippets?.[index] ?? null);
      });
      await Promise.all(searches);
      return letters.map((letter) => found.get(letter) ?? null);
    },

    async close(): Promise<void> {
      await Promise.all(threads.map(({ end }) => end()));
    },
  };
}
