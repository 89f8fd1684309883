import {
  type SearchOptions,
  toggleQuickFilterOption,
  withoutQuickFilters,
} from '../model/search-criteria.ts';
import { focusListHeading, holdListPlace, scrollListToTop } from '../workspace/landmarks.ts';
import { listLeft, readerClosed } from '../workspace/navigation.ts';
import type { WorkspaceBase } from '../workspace/workspace-base.ts';
import type { ListSearch, WorkspaceState } from '../workspace/workspace-state.ts';
import type { QuickFilter } from './quick-search-filters.tsx';
import { createSavedSearchActions } from './saved-search-actions.ts';

declare module '../workspace/workspace.ts' {
  interface Workspace {
    search: ReturnType<typeof createSearchActions>;
  }
}

export function createSearchActions(workspace: WorkspaceBase) {
  const { get, set, view, openModal } = workspace;
  let returnToListPlace = () => {};

  /**
   * Opens the search over all mailboxes, with the criteria of the open saved search. While the search is empty, it
   * only covers the list and the open letter, so that passing through the field closes neither.
   */
  function openGlobalSearch(): void {
    const state = get();
    if (state.globalSearch || state.dialogs.length > 0) return;
    const { query, options, unreadOnly } = state.localSearch;
    const { allFolders, ...kept } = options;
    const globalSearch: ListSearch = state.activeSearchId
      ? { query, options: kept, unreadOnly }
      : { query: '', options: {}, unreadOnly: false };
    returnToListPlace = holdListPlace();
    set({
      globalSearch,
      committedQuery: globalSearch.query.trim(),
      rowMenu: undefined,
      errorText: '',
      foldersPaneOpen: false,
    });
    if (!view().emptyGlobalSearch) set(listLeft(get()));
    scrollListToTop();
  }

  function closeGlobalSearch(): void {
    if (view().emptyGlobalSearch) leaveEmptySearch();
    else set({ ...listLeft(get()), globalSearch: undefined });
    focusListHeading();
  }

  /** Closes an empty search and uncovers the list and the letter. A dialog of the search counts as part of it. */
  function leaveEmptySearch(): void {
    if (!view().emptyGlobalSearch || view().modalOpen) return;
    set({ globalSearch: undefined, errorText: '' });
    returnToListPlace();
  }

  /** The first criterion turns the search on and closes the letter that was open before. */
  function changeGlobalSearch(change: Partial<WorkspaceState>): void {
    const { emptyGlobalSearch } = view();
    set({ ...change, selection: undefined });
    if (emptyGlobalSearch && !view().emptyGlobalSearch) set(readerClosed(get()));
  }

  function typeSearch(query: string): void {
    openGlobalSearch();
    const { globalSearch } = get();
    if (!globalSearch) return;
    changeGlobalSearch({
      globalSearch: { ...globalSearch, query },
      ...(query.trim() === '' && { committedQuery: '' }),
    });
    scrollListToTop();
  }

  function commitSearch(): void {
    const { globalSearch } = get();
    if (globalSearch) set({ committedQuery: globalSearch.query.trim() });
  }

  /** Changes the active search: the one over all mailboxes, or the one of the open view. */
  function changeSearch(change: (search: ListSearch) => Partial<ListSearch>): void {
    const { globalSearch, localSearch } = get();
    if (globalSearch) changeGlobalSearch({ globalSearch: { ...globalSearch, ...change(globalSearch) } });
    else set({ selection: undefined, localSearch: { ...localSearch, ...change(localSearch) } });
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
    leaveEmptySearch,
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
