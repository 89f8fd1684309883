import { expect, test } from 'vitest';
import { purposeOf } from './folder-roles.ts';

test.each([
  ['Spam', '\\Junk', 'Junk'],
  ['junk', null, 'Junk'],
  // The user's own folder, beside the one that the server marks.
  ['Spam', null, undefined],
  ['Вся почта', '\\All', 'Archive'],
])('the folder %s with the role %s is the standard folder %s', (path, specialUse, purpose) => {
  expect(purposeOf({ path, specialUse })).toBe(purpose);
});
