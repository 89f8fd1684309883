import { expect, test } from 'vitest';
import { loadedOnce } from './loaded-once.ts';

test('a part that could not be loaded holds up nobody who would only close it, and is there for the next', async () => {
  const answers = [Promise.reject(new Error('EBUSY')), Promise.resolve('part')];
  const { get, getIfLoaded } = loadedOnce(async () => answers.shift());
  const first = expect(get()).rejects.toThrow('EBUSY');
  expect(await getIfLoaded()).toBeUndefined();
  await first;
  expect([await get(), await get(), await getIfLoaded()]).toEqual(['part', 'part', 'part']);
});
