import { type AskThread, startThread } from '../threads/thread-client.ts';
import type { ArchiveIndex, ArchiveIndexOptions } from './archive-index.ts';

/** Asks the index. A change that was asked for first also happens first. */
export type AskIndex = AskThread<ArchiveIndex>;

export type IndexClient = {
  ask: AskIndex;
  /** Closes the database and ends the thread. */
  close(): Promise<void>;
};

export function startIndex(options: ArchiveIndexOptions, onLost: () => void): IndexClient {
  const { ask, end } = startThread<ArchiveIndex>(
    new URL('./index-thread.ts', import.meta.url),
    options,
    onLost,
  );
  return {
    ask,
    async close() {
      try {
        await ask('close');
      } finally {
        await end();
      }
    },
  };
}
