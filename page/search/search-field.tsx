/*
 * Three parts of the search interface work on one workspace state: the field with its buttons, the
 * line that sums up the criteria, and the quick filters. None of them keeps state of its own; they
 * read the workspace and send changes to the actions in workspace.search. Whether globalSearch is
 * set decides many branches, because the same parts serve the search over all mailboxes and the
 * local one.
 */
import { Search, SlidersHorizontal, X } from 'lucide-react';
import { type ReactNode, useLayoutEffect } from 'react';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { focusHome } from '../kit/hands/focus.ts';
import { SHORTCUT_MODIFIER_LABEL } from '../kit/process/platform.ts';
import { defaultSavedSearchName, hasSearchCriteria } from '../model/search-criteria.ts';
import { inboxUnreadTotal } from '../model/sidebar-folders.ts';
import { focusSearchField, LANDMARKS } from '../workspace/landmarks.ts';
import { searchScopeLine, showsWholeInbox } from '../workspace/list-texts.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { EMPTY_SEARCH } from '../workspace/workspace-state.ts';
import { FilterButton, QuickSearchFilters } from './quick-search-filters.tsx';
import { SaveSearchControl } from './save-search-control.tsx';
import './search.css';

/** The search field. In a saved search of one folder it shows that search's query. */
export function SearchField() {
  const { workspace, state, view } = useWorkspace();
  const { globalSearch } = state;
  const { query } = view.search;
  const isSearching = globalSearch !== undefined;
  // A clicked notice can end the search. If the focus stayed in the field, returning to the window would start the
  // search again.
  useLayoutEffect(() => {
    // Only the field itself gives up the focus; another focused element keeps it.
    if (!isSearching && document.activeElement?.id === LANDMARKS.search) focusHome();
  }, [isSearching]);
  // Both focus and click open the global search, because a click in a field that already has the
  // focus fires no focus event. The second call does nothing, as openGlobalSearch returns while a
  // global search exists. The save control is disabled during a removal but not during its own
  // save, which it shows as busy.
  return (
    <div className="search-field">
      <Search />
      <input
        id={LANDMARKS.search}
        type="text"
        aria-label="Поиск писем"
        aria-keyshortcuts="Control+F Meta+F"
        placeholder={globalSearch ? 'Тема, отправитель, текст' : 'Поиск по всем ящикам'}
        maxLength={300}
        autoComplete="off"
        spellCheck={false}
        value={query}
        onFocus={workspace.search.openGlobalSearch}
        onClick={workspace.search.openGlobalSearch}
        onChange={(event) => workspace.search.typeSearch(event.target.value)}
        onKeyDown={(event) => {
          // Enter can also confirm text composed with an input method, and that must not commit
          // the search.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) workspace.search.commitSearch();
        }}
      />
      {query ? (
        <IconButton
          label="Очистить поиск"
          className="small"
          onClick={() => {
            // In a local search only its query is cleared. Calling typeSearch here would open the
            // global search first.
            if (!globalSearch) {
              workspace.search.changeSearch(() => ({ query: '' }));
              return;
            }
            // An empty query also clears the committed one at once. This button disappears
            // together with the text, so the focus is sent back to the field.
            workspace.search.typeSearch('');
            focusSearchField();
          }}
        >
          <X />
        </IconButton>
      ) : (
        !globalSearch && <kbd>{SHORTCUT_MODIFIER_LABEL} F</kbd>
      )}
      {view.accounts.length > 0 && (
        <IconButton label="Параметры поиска" className="small" onClick={workspace.search.openSearchOptions}>
          <SlidersHorizontal />
        </IconButton>
      )}
      {view.desktop && view.liveList && !view.emptyGlobalSearch && hasSearchCriteria(view.criteria) && (
        <SaveSearchControl
          suggestedName={defaultSavedSearchName(view.criteria)}
          onSave={workspace.search.saveSearch}
          disabled={state.savedSearchWork !== undefined && state.savedSearchWork !== 'save'}
        />
      )}
    </div>
  );
}

/** Shows the criteria set in the options dialog, with a button that clears them. */
export function SearchScope() {
  const { workspace, state, view } = useWorkspace();
  const scopeLine = searchScopeLine(state, view);
  if (!scopeLine) return null;
  return (
    <p className="search-scope">
      <span className="ellipsis" title={scopeLine}>
        {scopeLine}
      </span>
      <button
        type="button"
        className="link-button"
        aria-label={state.globalSearch ? 'Сбросить фильтры' : undefined}
        onClick={() => {
          // In the global search this clears the options and the unread filter. In a local one
          // only the options are reset, and the unread filter stays.
          if (state.globalSearch) workspace.search.resetQuickFilters();
          else workspace.search.changeSearch(() => ({ options: EMPTY_SEARCH.options }));
        }}
      >
        Сбросить
      </button>
    </p>
  );
}

/** The quick filters. `actions` are controls to show beside them. */
export function ListFilters({ actions }: { actions: ReactNode }) {
  const { workspace, state, view } = useWorkspace();
  const { options, unreadOnly } = view.search;
  // Where the whole inbox isn't shown, the count is 0, and the button at the end then leaves it
  // out.
  const unread = showsWholeInbox(state, view) ? inboxUnreadTotal(state, view) : 0;
  // The demo shows these filters only during a global search; otherwise the live list decides. The
  // remaining cases get the two plain buttons below, or nothing.
  if (state.demo ? state.globalSearch : view.liveList) {
    // The recent filter counts as on only for exactly 7 days; a value of 30 would leave it off.
    return (
      <QuickSearchFilters
        unreadOnly={unreadOnly}
        attachmentsOnly={Boolean(options.attachmentsOnly)}
        recent={options.recentDays === 7}
        advanced={Boolean(state.globalSearch && searchScopeLine(state, view))}
        unreadCount={unread}
        onToggle={workspace.search.toggleQuickFilter}
        onReset={workspace.search.resetQuickFilters}
        actions={actions}
      />
    );
  }
  const emptyGroup = state.scope.groupId !== undefined && view.accountsInView.length === 0;
  // The passed actions are dropped here along with the filters.
  if (view.draftsView || emptyGroup) return null;
  // The two buttons work as a pair. Pressing the unread one again does nothing; the filter is
  // turned off through the button for all letters.
  return (
    <>
      <FilterButton pressed={!unreadOnly} onClick={workspace.search.resetQuickFilters}>
        Все письма
      </FilterButton>
      <FilterButton
        pressed={unreadOnly}
        onClick={() => !unreadOnly && workspace.search.toggleQuickFilter('unread')}
      >
        Непрочитанные {unread > 0 && <span className="count">{unread}</span>}
      </FilterButton>
      {actions}
    </>
  );
}
