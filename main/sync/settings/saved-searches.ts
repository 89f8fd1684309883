import {
  MAX_SEARCHES,
  publicSavedSearches,
  type SavedSearch,
  withOwnNames,
} from '../../../shared/search/saved-search.ts';
import { UserError } from '../../../shared/user-error.ts';
import { sharedGroupIds } from './account-groups.ts';
import { idOf, type SharedSetting } from './setting-contract.ts';
import { SharedSettingsConflict } from './settings-conflict.ts';
import { listOf, whole, within } from './three-way.ts';

export const savedSearches: SharedSetting<SavedSearch[]> = {
  label: 'Сохранённые поиски',
  keys: ['savedSearches'],
  empty: [],
  read(stored, { ids }) {
    return publicSavedSearches(stored).flatMap((search) => {
      const { accountId } = search.criteria;
      if (accountId === undefined) return [search];
      const wanted = ids.get(accountId);
      return wanted ? [{ ...search, criteria: { ...search.criteria, accountId: wanted } }] : [];
    });
  },
  own(profile, participants) {
    const shared = sharedGroupIds(profile, participants);
    const isLocal = (groupId = '') => participants.localGroupIds.has(groupId) && !shared.has(groupId);
    return publicSavedSearches(profile.savedSearches).filter(({ criteria }) => !isLocal(criteria.groupId));
  },
  merge: within(
    (versions, terms) => withOwnNames(mergeSearches(versions, terms)),
    (searches, beside) => searches.length + beside <= MAX_SEARCHES,
  ),
  write(stored, incoming, { isShared, isOther, localGroupIds }) {
    const ids = new Set(incoming.map(idOf));
    const stays = ({ id, criteria: { accountId, groupId = '' } }: SavedSearch) =>
      !ids.has(id) && (accountId === undefined ? isShared && localGroupIds.has(groupId) : isOther(accountId));
    const searches = [...incoming, ...publicSavedSearches(stored).filter(stays)];
    if (searches.length <= MAX_SEARCHES) return searches;
    if (isShared) throw new SharedSettingsConflict();
    throw new UserError('При объединении получилось больше 30 сохранённых поисков.');
  },
};

const mergeSearches = listOf<SavedSearch>(whole, idOf);
