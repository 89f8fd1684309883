import { AsyncLocalStorage } from 'node:async_hooks';
import type { ProfileDocument, ProfileStore } from '../main/profile/profile-document.ts';

/**
 * A profile store without a file. Like the real one it queues its writes, works on copies and keeps only what
 * survives as JSON, so a service built anew on the same store sees what it would see after a restart.
 */
export function createProfileInMemory(initial: Partial<ProfileDocument> = {}) {
  let document: ProfileDocument = JSON.parse(JSON.stringify({ accounts: [], ...initial }));
  let lastWrite: Promise<unknown> = Promise.resolve();
  const changing = new AsyncLocalStorage<true>();

  const store = {
    /** Successful writes so far. */
    writes: 0,
    /** When set, the next write fails with it and nothing is stored. */
    failure: undefined as Error | undefined,

    async load() {
      return document;
    },

    async mutate(change, onFailure?) {
      if (changing.getStore()) throw new Error('A change of the profile must not start another one.');
      const write = lastWrite.then(async () => {
        try {
          const copy = structuredClone(document);
          const result = await changing.run(true, async () => change(copy));
          const failure = store.failure;
          store.failure = undefined;
          if (failure) throw failure;
          document = JSON.parse(JSON.stringify(copy));
          store.writes += 1;
          return result;
        } catch (error) {
          await onFailure?.();
          throw error;
        }
      });
      lastWrite = write.catch(() => {});
      return write;
    },
  } satisfies ProfileStore & Record<string, unknown>;
  return store;
}
