import { AsyncLocalStorage } from 'node:async_hooks';
import { createSerialQueue } from '../main/kit/waiting/serial-queue.ts';
import type { ProfileDocument } from '../main/profile/profile-document.ts';
import type { QueuedProfileStore } from '../main/profile/profile-store.ts';

export type ProfileInMemory = QueuedProfileStore & {
  /** The number of successful writes. */
  writes: number;
  /** If set, the next write fails with this error and stores nothing. */
  failure: Error | undefined;
};

/**
 * A profile store without a file. Like the real one it queues writes, works on copies and keeps only what JSON can
 * hold, so that a new service on the same store sees the state after a restart. Changing a loaded document throws,
 * because the real store would not save that.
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
