/*
 * Opens, adds and removes saved searches in the workspace state. Opening turns stored criteria
 * back into either the search over all mailboxes or a local search in one list. Adding and
 * removing go through changeSavedSearches, which lets one change run at a time and puts the list
 * returned by the desktop bridge into the snapshot; only then do the callers adjust which saved
 * search counts as open. A failed save rejects to its caller, while a failed removal is shown
 * here.
 */
import type { SavedSearch } from '../../shared/search/saved-search.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import {
  criteriaKey,
  hasSearchCriteria,
  normalizeSearchCriteria,
  savedSearchOptions,
} from '../model/search-criteria.ts';
import { scrollListToTop } from '../workspace/landmarks.ts';
import { listLeft } from '../workspace/navigation.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import type { ListSearch, WorkspaceState } from '../workspace/workspace-state.ts';

/** The reason why a saved search can't be opened, if there is one. */
export function unavailableReason(
  { criteria }: SavedSearch,
  { accounts, accountGroups }: WorkspaceState['snapshot'],
): string | undefined {
  // A missing id means no restriction and passes; only an id without a match in the snapshot gives
  // a reason. The account is checked first.
  if (criteria.accountId && !accounts.some(({ id }) => id === criteria.accountId)) return 'Аккаунт удалён';
  if (criteria.groupId && !accountGroups.some(({ id }) => id === criteria.groupId))
    return 'Группа недоступна';
  return undefined;
}

export function createSavedSearchActions(workspace: WorkspaceBase) {
  const { get, set, view, patchSnapshot } = workspace;

  function openSavedSearch(id: string): void {
    const { snapshot } = get();
    const saved = snapshot.savedSearches.find((search) => search.id === id);
    if (!saved || unavailableReason(saved, snapshot)) return;
    const { folder, accountId, groupId, exactFolder, allFolders, query = '', unreadOnly } = saved.criteria;
    const options = savedSearchOptions(saved.criteria);
    const search: ListSearch = { query, options, unreadOnly: Boolean(unreadOnly) };
    // allFolders is dropped before the test below, so only the remaining criteria decide whether
    // the global search is used.
    const { allFolders: _, ...narrowing } = normalizeSearchCriteria(saved.criteria);
    // A search over all folders that names an account fails this test and opens as a local search
    // scoped to that account.
    const overAll = allFolders && !accountId && !groupId && folder === 'INBOX' && !exactFolder;
    if (overAll && hasSearchCriteria(narrowing)) {
      const { allFolders: _, ...kept } = options;
      set({
        ...listLeft(get()),
        globalSearch: { ...search, options: kept, savedId: id },
        committedQuery: query,
        foldersPaneOpen: false,
      });
    } else {
      // The spreads add an id only if it is set, so without an account or group the scope is an
      // empty object.
      set({
        ...listLeft(get()),
        globalSearch: undefined,
        activeSearchId: id,
        localSearch: search,
        scope: { ...(accountId && { accountId }), ...(groupId && { groupId }) },
        folder,
        exactFolder: Boolean(exactFolder),
        foldersPaneOpen: false,
      });
    }
    scrollListToTop();
  }

  async function changeSavedSearches(
    work: string,
    step: () => Promise<SavedSearch[]>,
  ): Promise<SavedSearch[]> {
    // savedSearchWork is both the lock and the name of the work: 'save', or the id being removed.
    // No await stands between the check and the set, so two calls can't both pass.
    if (get().savedSearchWork) throw new Error('Дождитесь сохранения изменений.');
    set({ savedSearchWork: work });
    try {
      const savedSearches = await step();
      patchSnapshot({ savedSearches });
      return savedSearches;
    } finally {
      set({ savedSearchWork: undefined });
    }
  }

  /** Rejects on failure, so that the panel can show the error. */
  async function saveSearch(name: string): Promise<void> {
    // Captured before the wait, to be compared with the view afterwards.
    const { criteria } = view();
    const saved = await changeSavedSearches('save', () =>
      requireDesktopBridge().saveMailSearch({ name, criteria }),
    );
    // The last entry of the returned list is taken as the new search; an empty list leaves nothing
    // to mark.
    const added = saved.at(-1);
    // Meanwhile the user may have opened another list, which the saved search must not change.
    if (added && criteriaKey(view().criteria) === criteriaKey(criteria)) {
      const { globalSearch, localSearch } = get();
      set(
        globalSearch
          ? { globalSearch: { ...globalSearch, savedId: added.id } }
          : {
              activeSearchId: added.id,
              // The list keeps the saved criteria; its folder alone would show more.
              localSearch: { ...localSearch, options: savedSearchOptions(criteria) },
            },
      );
    }
    workspace.showToast('Поиск сохранён');
  }

  async function removeSearch(id: string): Promise<void> {
    try {
      await changeSavedSearches(id, () => requireDesktopBridge().removeMailSearch(id));
      const { activeSearchId, globalSearch } = get();
      if (activeSearchId === id) set({ activeSearchId: undefined });
      if (globalSearch?.savedId === id) {
        // Only the link to the removed search goes. Its query and filters stay in use.
        const { savedId, ...search } = globalSearch;
        set({ globalSearch: search });
      }
      workspace.showToast('Поиск удалён');
    } catch (failure) {
      workspace.showError(errorMessage(failure));
    }
  }

  return { openSavedSearch, saveSearch, removeSearch };
}
