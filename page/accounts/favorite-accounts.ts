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
