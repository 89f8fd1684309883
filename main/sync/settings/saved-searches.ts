import {
  MAX_SEARCH_NAME,
  MAX_SEARCHES,
  publicSavedSearches,
  type SavedSearch,
  sameSearchName,
} from '../../../shared/search/saved-search.ts';
import { UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/json-document.ts';
import { sharedGroupIds } from './account-groups.ts';
import { SharedSettingsConflict, type Side, unreadableSettings } from './settings-conflict.ts';
import { type CopiedAndShared, idOf, withOtherEntries } from './synced-setting.ts';
import { listOf, type Versions, whole } from './three-way.ts';

export const savedSearches: CopiedAndShared<SavedSearch[]> = {
  label: 'Сохранённые поиски',
  keys: ['savedSearches'],
  empty: [],
  read(stored, { ids, isShared }) {
    const searches = publicSavedSearches(stored);
    if (isShared && searches.length < (stored as unknown[]).length) throw unreadableSettings();
    return searches.flatMap((search) => {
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
  merge(versions, terms) {
    const searches = listOf<SavedSearch>(whole, idOf)(versions, terms);
    const merged = terms.numbersNames
      ? withOwnNames(searches)
      : withoutEqualNames(searches, versions, terms.preferred);
    if (merged.length > MAX_SEARCHES) throw new SharedSettingsConflict(false);
    return merged;
  },
  write(stored, incoming, { profile, isShared, isOther, localGroupIds }) {
    const ids = new Set(incoming.map(idOf));
    const stays = ({ id, criteria: { accountId, groupId = '' } }: SavedSearch) =>
      !ids.has(id) && (accountId === undefined ? isShared && localGroupIds.has(groupId) : isOther(accountId));
    const previous = profile ? publicSavedSearches(stored) : (stored as SavedSearch[]);
    const searches = withOtherEntries(previous, incoming, stays, !profile);
    if (searches.length <= MAX_SEARCHES) return searches;
    if (isShared) throw new SharedSettingsConflict(false);
    throw new UserError('При объединении получилось больше 30 сохранённых поисков.');
  },
};

function withoutEqualNames(
  searches: readonly SavedSearch[],
  { own, web }: Versions<SavedSearch[]>,
  preferred: Side | undefined,
): SavedSearch[] {
  const favored = new Set((preferred === 'windows' ? own : web).map(idOf));
  const kept: SavedSearch[] = [];
  for (const search of searches) {
    const index = kept.findIndex(({ name }) => sameSearchName(name, search.name));
    const earlier = kept[index];
    if (!earlier) kept.push(search);
    else if (sameJson(earlier.criteria, search.criteria)) continue;
    else if (!preferred) throw new SharedSettingsConflict(true);
    else if (favored.has(earlier.id) === favored.has(search.id)) throw new SharedSettingsConflict(false);
    else if (favored.has(search.id)) kept[index] = search;
  }
  return kept;
}

/** Both computers had searches before they met: a second one of the same name is told apart by a number. */
function withOwnNames(searches: readonly SavedSearch[]): SavedSearch[] {
  const kept: SavedSearch[] = [];
  const find = (name: string) => kept.find((other) => sameSearchName(other.name, name));
  for (const search of searches) {
    if (sameJson(find(search.name)?.criteria, search.criteria)) continue;
    let { name } = search;
    for (let number = 2; find(name); number += 1) {
      const ending = ` (${number})`;
      name = search.name.slice(0, MAX_SEARCH_NAME - ending.length) + ending;
    }
    kept.push({ ...search, name });
  }
  return kept;
}
