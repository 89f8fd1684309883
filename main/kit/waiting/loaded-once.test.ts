/*
 * Checks that `loadedOnce` drops a failed load but keeps a successful one.
 */
import { expect, test } from 'vitest';
import { loadedOnce } from './loaded-once.ts';

test("a module that failed to load doesn't prevent closing and is loaded again at the next use", async () => {
  const answers = [Promise.reject(new Error('EBUSY')), Promise.resolve('part')];
  const { get, getIfLoaded } = loadedOnce(async () => answers.shift());
  const first = expect(get()).rejects.toThrow('EBUSY');
  expect(await getIfLoaded()).toBeUndefined();
  await first;
  // The answers are used up after the second load, so a third would give undefined.
  expect([await get(), await get(), await getIfLoaded()]).toEqual(['part', 'part', 'part']);
});
