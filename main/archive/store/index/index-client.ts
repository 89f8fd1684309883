import { archiveClosed } from '../archive-error.ts';
import { type AskThread, startThread } from '../threads/thread-client.ts';
import type { ArchiveIndex, ArchiveIndexOptions } from './archive-index.ts';
import type { IndexThread } from './index-thread.ts';

/** Calls the index. Calls are carried out in the order in which they are made. */
export type AskIndex = AskThread<ArchiveIndex>;

export type IndexClient = {
  ask: AskIndex;
  /** Closes the database. The thread ends with the last open database. */
  close(): Promise<void>;
};

type SharedThread = ReturnType<typeof startThread<IndexThread>> & {
  /** Called when the thread is lost; one function for each index open in it. */
  users: Set<() => void>;
};

/** One thread serves the indexes of all archives: each thread takes 13 MB of memory. */
let shared: SharedThread | undefined;
let lastId = 0;

function startShared(): SharedThread {
  const users = new Set<() => void>();
  const thread = startThread<IndexThread>(new URL('./index-thread.ts', import.meta.url), () => {
    if (shared === started) shared = undefined;
    for (const onLost of users) onLost();
  });
  const started = { ...thread, users };
  return started;
}

export function startIndex(options: ArchiveIndexOptions, onLost: () => void): IndexClient {
  shared ??= startShared();
  const thread = shared;
  const { users } = thread;
  lastId += 1;
  const id = lastId;
  // A new function each time, because two indexes may be given the same `onLost` and a set would keep only one.
  const lose = () => onLost();
  users.add(lose);
  let isClosed = false;
  const ask = ((name: keyof ArchiveIndex, ...args: unknown[]) =>
    // After `close`, another call would make the thread open the database again.
    isClosed ? Promise.reject(archiveClosed()) : thread.ask('call', id, options, name, ...args)) as AskIndex;
  return {
    ask,
    async close() {
      const closing = ask('close');
      isClosed = true;
      try {
        await closing;
      } finally {
        users.delete(lose);
        if (users.size === 0) {
          if (shared === thread) shared = undefined;
          await thread.end();
        }
      }
    },
  };
}
