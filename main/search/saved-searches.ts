import { randomUUID } from 'node:crypto';
import { accountsInGroup } from '../../shared/accounts/account-group.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { hasOnly, isRecord } from '../../shared/records.ts';
import type { SavedSearch } from '../../shared/search/saved-search.ts';
import {
  MAX_SEARCHES,
  publicSavedSearches,
  sameSearchName,
  searchCriteria,
  searchName,
} from '../../shared/search/saved-search.ts';
import { isLowerCaseUuid } from '../../shared/text.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    savedSearches?: SavedSearch[];
  }
}

type Dependencies = { mutate: ProfileStore['mutate'] };

export function createSavedSearches({ mutate }: Dependencies) {
  return {
    async saveMailSearch(input) {
      if (!isRecord(input) || !hasOnly(input, ['name', 'criteria'])) {
        throw new UserError('Некорректный сохранённый поиск.');
      }
      const name = searchName(input.name);
      const criteria = searchCriteria(input.criteria);
      return mutate((profile) => {
        const { accountId, groupId } = criteria;
        if (accountId && !profile.accounts.some((account) => account.id === accountId)) {
          throw new UserError('Почтовый аккаунт для поиска не найден.');
        }
        if (groupId) accountsInGroup(profile, groupId);
        const searches = publicSavedSearches(profile.savedSearches);
        if (searches.length >= MAX_SEARCHES) throw new UserError('Можно сохранить не более 30 поисков.');
        if (searches.some((search) => sameSearchName(search.name, name))) {
          throw new UserError('Поиск с таким названием уже существует.');
        }
        profile.savedSearches = [...searches, { id: randomUUID(), name, criteria }];
        return structuredClone(profile.savedSearches);
      });
    },

    async removeMailSearch(id) {
      if (!isLowerCaseUuid(id)) throw new UserError('Некорректный идентификатор сохранённого поиска.');
      return mutate((profile) => {
        const searches = publicSavedSearches(profile.savedSearches);
        profile.savedSearches = searches.filter((search) => search.id !== id);
        return structuredClone(profile.savedSearches);
      });
    },
  } satisfies Partial<OperationTable>;
}
