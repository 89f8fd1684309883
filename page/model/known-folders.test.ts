import { expect, test } from 'vitest';
import { inShownOrder } from './known-folders.ts';

test('reloaded folders keep their positions, and a new one appears after its neighbour on the server', () => {
  const folders = (paths: string) => paths.split(' ').map((path) => ({ path, name: path, specialUse: null }));
  const ordered = (read: string, shown: string) =>
    inShownOrder(folders(read), folders(shown)).map(({ path }) => path);
  expect(ordered('renamed inbox a new b', 'inbox a renamed gone b')).toEqual([
    'inbox',
    'a',
    'new',
    'renamed',
    'b',
  ]);
});
