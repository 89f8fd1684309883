import { Worker } from 'node:worker_threads';
import { archiveClosed } from '../store/archive-error.ts';
import type { ArchiveIndex, ArchiveIndexOptions } from './archive-index.ts';
import { type IndexCall, type IndexReply, unpackFailure } from './index-messages.ts';

/**
 * Asks the index thread. It carries out its calls in the order in which they were made, so a change that was asked for
 * first also happens first. Many objects go as JSON, which takes a tenth of the time.
 */
export type AskIndex = <Name extends keyof ArchiveIndex>(
  name: Name,
  ...args: Parameters<ArchiveIndex[Name]>
) => Promise<ReturnType<ArchiveIndex[Name]>>;

export type IndexClient = {
  ask: AskIndex;
  /** Closes the database and ends the thread. */
  close(): Promise<void>;
};

export function startIndex(options: ArchiveIndexOptions, onLost: () => void): IndexClient {
  const thread = new Worker(new URL('./index-thread.ts', import.meta.url), { workerData: options });
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let calls = 0;
  let isEnded = false;

  thread.on('message', ({ id, value, failure }: IndexReply) => {
    const call = waiting.get(id);
    waiting.delete(id);
    if (failure) call?.reject(unpackFailure(failure));
    else call?.resolve(value);
  });
  const end = (error: Error) => {
    if (isEnded) return;
    isEnded = true;
    for (const call of waiting.values()) call.reject(error);
    waiting.clear();
    onLost();
  };
  thread.on('error', end);
  thread.on('exit', () => end(archiveClosed()));

  const ask = (name: IndexCall['name'], ...args: unknown[]) => {
    if (isEnded) return Promise.reject(archiveClosed());
    const call = Promise.withResolvers<unknown>();
    calls += 1;
    thread.postMessage({ id: calls, name, args } satisfies IndexCall);
    waiting.set(calls, call);
    return call.promise;
  };

  return {
    ask: ask as AskIndex,
    async close() {
      try {
        await ask('close');
      } finally {
        await thread.terminate();
      }
    },
  };
}
