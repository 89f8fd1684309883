import type { ArchiveKeys } from '../archive-keys.ts';
import { startThread } from '../threads/thread-client.ts';
import type { StoredLetter } from './letter-search.ts';
import type { NewLetter } from './write-letters.ts';

export type LetterOptions = {
  /** Of the message files. */
  directory: string;
  keys: ArchiveKeys;
};

type LetterOperations = {
  /** Stores letters of one frame each under their staged names and gives their previews by blob. */
  write(letters: readonly NewLetter[], contents: Uint8Array): Promise<Map<string, string>>;
  /** The surroundings of the first match in the text of each letter, or the empty text. */
  search(letters: readonly StoredLetter[], query: string): Promise<(string | null)[]>;
};

export type Letters = ReturnType<typeof createLetters>;

/** Writes and searches many message files at once, in a thread of its own that starts when it is first needed. */
export function createLetters(options: LetterOptions) {
  let thread: ReturnType<typeof startThread<LetterOperations>> | undefined;
  const start = () => {
    const started = startThread<LetterOperations>(
      new URL('./letters-thread.ts', import.meta.url),
      options,
      () => {
        if (thread === started) thread = undefined;
      },
    );
    return started;
  };
  const ask = () => {
    thread ??= start();
    return thread.ask;
  };
  return {
    write: (letters: readonly NewLetter[], contents: Uint8Array) => ask()('write', letters, contents),
    search: (letters: readonly StoredLetter[], query: string) => ask()('search', letters, query),
    async close(): Promise<void> {
      await thread?.end();
    },
  };
}
