import type { ArchiveKeys } from '../archive-keys.ts';
import { type AskThread, startThread } from '../threads/thread-client.ts';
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

/** Texts of letters that were searched stay in memory this long, because the next search needs them again. */
export const TEXTS_KEPT_MS = 5 * 60_000;
/** A thread takes 50 MB, which nobody should miss for work that is over. */
const KEPT_AFTER_WRITING_MS = 10_000;

/** Writes and searches many message files at once, in a thread of its own that is there only while it is needed. */
export function createLetters(options: LetterOptions) {
  let thread: ReturnType<typeof startThread<LetterOperations>> | undefined;
  let calls = 0;
  let keptUntil = 0;
  let ending: NodeJS.Timeout | undefined;

  function start() {
    const started = startThread<LetterOperations>(
      new URL('./letters-thread.ts', import.meta.url),
      options,
      () => {
        if (thread === started) thread = undefined;
      },
    );
    return started;
  }

  async function end(): Promise<void> {
    clearTimeout(ending);
    const ended = thread;
    thread = undefined;
    await ended?.end();
  }

  /** Keeps the thread for the work and for `keptMs` afterwards. */
  async function during<Result>(keptMs: number, work: (ask: AskThread<LetterOperations>) => Promise<Result>) {
    clearTimeout(ending);
    calls += 1;
    thread ??= start();
    try {
      return await work(thread.ask);
    } finally {
      calls -= 1;
      const now = performance.now();
      keptUntil = Math.max(keptUntil, now + keptMs);
      if (calls === 0) ending = setTimeout(end, keptUntil - now).unref();
    }
  }

  return {
    write: (letters: readonly NewLetter[], contents: Uint8Array) =>
      during(KEPT_AFTER_WRITING_MS, (ask) => ask('write', letters, contents)),
    search: (letters: readonly StoredLetter[], query: string) =>
      during(TEXTS_KEPT_MS, (ask) => ask('search', letters, query)),
    close: end,
  };
}
