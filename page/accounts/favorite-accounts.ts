import { useState } from 'react';

const FAVORITES_STORAGE_KEY = 'velmora-rail-favorite-accounts';

/** The favourites that earlier versions kept in the page; unreadable ones count as none. */
export function readFavoriteAccounts(): Set<string> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(FAVORITES_STORAGE_KEY) ?? '[]');
    const ids = Array.isArray(stored) ? stored : [];
    return new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''));
  } catch {
    return new Set();
  }
}

function storeFavoriteAccounts(accountIds: ReadonlySet<string>): void {
  try {
    localStorage.setItem(FAVORITES_STORAGE_KEY, JSON.stringify([...accountIds]));
  } catch {
    // They last until the window closes.
  }
}

export type FavoriteChange = { accountId: string; favorite: boolean };

/** The favourites that the main process keeps; without it, as in the demo, they are the page's own. */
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
    storeFavoriteAccounts(changed);
  }

  return { favoriteIds: kept ? new Set(kept) : own, changeFavorite };
}
