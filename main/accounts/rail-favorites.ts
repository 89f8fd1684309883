/*
 * Keeps an ordered list of favourite account ids in the profile. One operation accepts two kinds
 * of input: an import of a whole list, and a change to a single account. Both are handled inside
 * one `mutate` callback, so the accounts checked and the list written belong to the same profile.
 */
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { isRecord } from '../../shared/records.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /**
     * Undefined until something is stored. An empty array counts as stored, so it also blocks a
     * later import.
     */
    railFavoriteAccounts?: string[];
  }
}

/**
 * A longer import isn't shortened. It falls through to the single-account checks and fails there
 * unless it also names an account.
 */
const MAX_INITIAL_FAVORITES = 100;

export function createRailFavorites({ mutate }: { mutate: ProfileStore['mutate'] }) {
  return {
    async setRailFavoriteAccounts(input) {
      const { initialize, accountIds, accountId, favorite }: Record<string, unknown> = isRecord(input)
        ? input
        : {};
      await mutate((profile) => {
        const known = profile.accounts.map(({ id }) => id);
        const stored = profile.railFavoriteAccounts;
        // The page passes on its favourites once, from before they were stored in the profile.
        if (initialize === true && Array.isArray(accountIds) && accountIds.length <= MAX_INITIAL_FAVORITES) {
          // The set drops duplicates but keeps the order of first appearance: c, gone, a, c
          // becomes c, a.
          const favorites = [...new Set(accountIds)].filter((id) => known.includes(id));
          if (!stored && favorites.length > 0) profile.railFavoriteAccounts = favorites;
          return;
        }
        const id = known.find((candidate) => candidate === accountId);
        if (id === undefined || typeof favorite !== 'boolean') {
          throw new UserError('Некорректные настройки избранных аккаунтов.');
        }
        // Ids of accounts removed since the last change are dropped here.
        const favorites = new Set((stored ?? []).filter((candidate) => known.includes(candidate)));
        if (favorite) favorites.add(id);
        else favorites.delete(id);
        profile.railFavoriteAccounts = [...favorites];
      });
    },
  } satisfies Partial<OperationTable>;
}
