import { useState } from 'react';
import { readStoredJson, store } from '../../kit/process/page-storage.ts';

const FAVORITES_STORAGE_KEY = 'velmora-rail-favorite-accounts';

/** The favourites that earlier versions stored in the page. */
export function readFavoriteAccounts(): Set<string> {
  const stored = readStoredJson(FAVORITES_STORAGE_KEY);
  const ids = Array.isArray(stored) ? stored : [];
  return new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''));
}

export type FavoriteChange = { accountId: string; favorite: boolean };

/** The favourites from the main process. Without it, as in the demo, the page keeps its own. */
export function useFavoriteAccounts(
  kept: readonly string[] | undefined,
  onChange: ((change: FavoriteChange) => void) | undefined,
) {
  const [own, setOwn] = useState(readFavoriteAccounts);

  function changeFavorite(accountId: string, favorite: boolean): void {
    if (onChange) {
      onChange({ accountId, favorite });
      return;
    }
    const account = new Set([accountId]);
    const changed = favorite ? own.union(account) : own.difference(account);
    setOwn(changed);
    store(FAVORITES_STORAGE_KEY, JSON.stringify([...changed]));
  }

  return { favoriteIds: kept ? new Set(kept) : own, changeFavorite };
}
