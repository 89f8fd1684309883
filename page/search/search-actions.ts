import {
  type SearchOptions,
  toggleQuickFilterOption,
  withoutQuickFilters,
} from '../model/search-criteria.ts';
import { focusListHeading, scrollListToTop } from '../workspace/landmarks.ts';
import { listLeft } from '../workspace/navigation.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import type { ListSearch } from '../workspace/workspace-state.ts';
import type { QuickFilter } from './quick-search-filters.tsx';
import { createSavedSearchActions } from './saved-search-actions.ts';

export function createSearchActions(workspace: WorkspaceBase) {
  const { get, set, openModal } = workspace;

  /** Opens the search over all mailboxes, starting from the saved search that is shown. */
  function openGlobalSearch(): void {
    const state = get();
    if (state.globalSearch || state.dialogs.length > 0) return;
    const { query, options, unreadOnly } = state.localSearch;
    const { allFolders, ...kept } = options;
    const globalSearch: ListSearch = state.activeSearchId
      ? { query, options: kept, unreadOnly }
      : { query: '', options: {}, unreadOnly: false };
    set({
      ...listLeft(state),
      globalSearch,
      committedQuery: globalSearch.query.trim(),
      foldersPaneOpen: false,
    });
    scrollListToTop();
  }

  function closeGlobalSearch(): void {
    set({ ...listLeft(get()), globalSearch: undefined });
    focusListHeading();
  }

  function typeSearch(query: string): void {
    openGlobalSearch();
    const { globalSearch } = get();
    if (!globalSearch) return;
    set({
      globalSearch: { ...globalSearch, query },
      selection: undefined,
      ...(query.trim() === '' && { committedQuery: '' }),
    });
    scrollListToTop();
  }

  /** Lets the list answer what has been typed. */
  function commitSearch(): void {
    const { globalSearch } = get();
    if (globalSearch) set({ committedQuery: globalSearch.query.trim() });
  }

  /** Changes the search that is shown: the one over all mailboxes, else the list's own. */
  function changeSearch(change: (search: ListSearch) => Partial<ListSearch>): void {
    const { globalSearch, localSearch } = get();
    set({
      selection: undefined,
      ...(globalSearch
        ? { globalSearch: { ...globalSearch, ...change(globalSearch) } }
        : { localSearch: { ...localSearch, ...change(localSearch) } }),
    });
  }

  function openSearchOptions(): void {
    openGlobalSearch();
    openModal('searchOptions', {});
  }

  function applySearchOptions(options: SearchOptions, unreadOnly: boolean): void {
    changeSearch(() => ({ options, unreadOnly }));
    commitSearch();
    scrollListToTop();
  }

  function toggleQuickFilter(kind: QuickFilter): void {
    changeSearch(({ options, unreadOnly }) =>
      kind === 'unread' ? { unreadOnly: !unreadOnly } : { options: toggleQuickFilterOption(options, kind) },
    );
  }

  function resetQuickFilters(): void {
    const global = get().globalSearch !== undefined;
    changeSearch(({ options }) => ({
      unreadOnly: false,
      options: global ? {} : withoutQuickFilters(options),
    }));
  }

  return {
    openGlobalSearch,
    closeGlobalSearch,
    typeSearch,
    commitSearch,
    changeSearch,
    openSearchOptions,
    applySearchOptions,
    toggleQuickFilter,
    resetQuickFilters,
    ...createSavedSearchActions(workspace),
  };
}
