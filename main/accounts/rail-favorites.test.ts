/*
 * Runs the favourites operation against an in-memory profile with accounts a, b and c, as one
 * sequence in which each step starts from the list that the previous one left.
 */
import { expect, test } from 'vitest';
import { createProfileInMemory } from '../../tests/profile-in-memory.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';
import { createRailFavorites } from './rail-favorites.ts';

test("the page's favourites are imported once, and later changes keep their order", async () => {
  const accounts = ['a', 'b', 'c'].map((id) => ({ id })) as ProfileDocument['accounts'];
  const store = createProfileInMemory({ accounts });
  const { setRailFavoriteAccounts } = createRailFavorites(store);
  const stored = async () => (await store.load()).railFavoriteAccounts;

  // No id here is a known account, so nothing is stored and the next import still counts as the
  // first.
  await setRailFavoriteAccounts({ initialize: true, accountIds: ['gone'] });
  expect(await stored()).toBeUndefined();
  await setRailFavoriteAccounts({ initialize: true, accountIds: ['c', 'gone', 'a', 'c'] });
  await setRailFavoriteAccounts({ initialize: true, accountIds: ['b'] });
  expect(await stored()).toEqual(['c', 'a']);

  await setRailFavoriteAccounts({ accountId: 'b', favorite: true });
  // c is already in the list, so it keeps its first place.
  await setRailFavoriteAccounts({ accountId: 'c', favorite: true });
  expect(await stored()).toEqual(['c', 'a', 'b']);
  // Removes account c while its id is still stored. The next change drops that id along with a.
  await store.mutate((profile) => void profile.accounts.pop());
  await setRailFavoriteAccounts({ accountId: 'a', favorite: false });
  expect(await stored()).toEqual(['b']);
  await expect(setRailFavoriteAccounts({ accountId: 'c', favorite: true })).rejects.toThrow(
    'избранных аккаунтов',
  );
});
