import { AsyncLocalStorage } from 'node:async_hooks';
import { createSerialQueue } from '../main/kit/serial-queue.ts';
import type { ProfileDocument } from '../main/profile/profile-document.ts';
import type { QueuedProfileStore } from '../main/profile/profile-store.ts';

export type ProfileInMemory = QueuedProfileStore & {
  /** Successful writes so far. */
  writes: number;
  /** When set, the next write fails with it and nothing is stored. */
  failure: Error | undefined;
};

/**
 * A profile store without a file. Like the real one it queues its writes, works on copies and keeps only what
 * survives as JSON, so a service built anew on the same store sees what it would see after a restart. Whoever changes
 * what it loaded, which the real one would not write, fails here.
 */
export function createProfileInMemory(initial: Partial<ProfileDocument> = {}): ProfileInMemory {
  let document: ProfileDocument = unchangeable(JSON.parse(JSON.stringify({ accounts: [], ...initial })));
  const inTurn = createSerialQueue();
  const changing = new AsyncLocalStorage<true>();

  const store: ProfileInMemory = {
    writes: 0,
    failure: undefined,

    async load() {
      return document;
    },

    async serializeWrites(step) {
      if (changing.getStore()) throw new Error('A change of the profile must not start another one.');
      return inTurn(() => changing.run(true, step));
    },

    async mutate(change, onFailure) {
      return store.serializeWrites(async () => {
        try {
          const copy = structuredClone(document);
          const result = await change(copy);
          const failure = store.failure;
          store.failure = undefined;
          if (failure) throw failure;
          document = unchangeable(JSON.parse(JSON.stringify(copy)));
          store.writes += 1;
          return result;
        } catch (error) {
          await onFailure?.();
          throw error;
        }
      });
    },
  };
  return store;
}

function unchangeable<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) Object.values(Object.freeze(value)).forEach(unchangeable);
  return value;
}
