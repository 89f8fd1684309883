/*
 * Draws the message list pane from top to bottom: heading, search field, filters, notices, rows
 * and a status line. Each part reads the shared workspace for itself and sends user actions back
 * to it, so no part passes search or feed data to another. The texts come from the list-texts
 * functions, which keeps the wording apart from the layout.
 */
import { RefreshCw, Rows3, Search, SlidersHorizontal, X } from 'lucide-react';
import { PaneResizeHandle } from '../accounts/pane-resize-handle.tsx';
import { offers } from '../kit/bridge.ts';
import { IconButton } from '../kit/icon-button.tsx';
import { GroupingControl } from '../messages/group-section.tsx';
import { QuickSearchFilters } from '../search/quick-search-filters.tsx';
import { SaveSearchControl } from '../search/save-search-control.tsx';
import { defaultSavedSearchName, hasSearchCriteria } from '../search/search-criteria.ts';
import { SHORTCUT_MODIFIER_LABEL } from './constants.ts';
import { hasDialog } from './dialogs.tsx';
import { ListBody } from './list-body.tsx';
import { ListNotices } from './list-notices.tsx';
import { connectionText, listTitle, listTotal, searchScopeLine } from './list-texts.ts';
import { focusSearchField, SCREEN } from './screen-focus.ts';
import { isSelecting, RowMenu, SelectionToggle, SelectionToolbar } from './selection-controls.tsx';
import { inboxUnreadTotal } from './sidebar-folders.ts';
import { useWorkspace } from './workspace.ts';
import { EMPTY_SEARCH } from './workspace-state.ts';

export function MessageListPane() {
  const { workspace, state, view } = useWorkspace();
  const { feed } = state;
  // The demo has no server, so it never counts as working. Pending changes count even when no list
  // is being loaded.
  const working =
    !state.demo && (state.snapshot.mailMutations.pending > 0 || feed.loading || feed.refreshing);
  // The "|| undefined" endings matter: React leaves out an attribute that is undefined but would
  // write data-working="false", which a style rule for the bare attribute would still match. The
  // footer mark shows either work or failure, since working is dropped as soon as the feed has
  // errors.
  return (
    <section
      id="message-list-pane"
      className="message-list-pane"
      aria-label="Список писем"
      data-pane="messages"
      data-message-list-view={state.appearance.messageListView}
      data-reader-open={state.openMessage ? true : undefined}
    >
      <ListHeading />
      <SearchField />
      <Filters />
      {view.groupingAvailable && <GroupingControl mode={view.listMode} onChange={workspace.changeGrouping} />}
      <SelectionToolbar />
      <ListNotices />
      <div
        id={SCREEN.list}
        className="message-list"
        aria-busy={feed.loading || view.searchTyping}
        data-selecting={isSelecting(state, view) || undefined}
      >
        <ListBody />
      </div>
      <RowMenu />
      <footer className="list-foot">
        <i
          data-working={(working && feed.errors.length === 0) || undefined}
          data-failed={(!state.demo && feed.errors.length > 0) || undefined}
        />
        {connectionText(state, view)}
      </footer>
      <PaneResizeHandle pane="messages" controls="message-list-pane" />
    </section>
  );
}

function ListHeading() {
  const { workspace, state, view } = useWorkspace();
  const { feed, globalSearch } = state;
  const compact = state.appearance.messageListView === 'compact';
  const title = listTitle(state, view);
  // Covers both a first load and a refresh over rows already shown. Either one spins the icon and
  // blocks another refresh.
  const refreshing = feed.loading || feed.refreshing;
  // The heading takes focus from scripts only, because of its tabIndex of -1. The second line is
  // announced to screen readers just during a global search, so ordinary refreshes stay quiet.
  // Drafts have no refresh button.
  return (
    <header className="list-heading">
      <div>
        <h2 id={SCREEN.heading} tabIndex={-1} title={title} className="ellipsis">
          {title}
        </h2>
        <small aria-live={globalSearch ? 'polite' : undefined}>{listTotal(state, view)}</small>
      </div>
      <button
        type="button"
        className="icon-button"
        aria-label="Компактный вид списка писем"
        aria-pressed={compact}
        title={compact ? 'Вернуть обычный вид' : 'Включить компактный вид'}
        onClick={() => workspace.changeAppearance({ messageListView: compact ? 'regular' : 'compact' })}
      >
        <Rows3 />
      </button>
      {!view.draftsView && (
        <IconButton
          label="Обновить почту"
          disabled={!view.feedEnabled || refreshing || feed.loadingMore}
          onClick={workspace.refreshMail}
        >
          <RefreshCw className={refreshing ? 'spin' : ''} />
        </IconButton>
      )}
      {globalSearch && (
        <IconButton label="Закрыть поиск" onClick={workspace.closeGlobalSearch}>
          <X />
        </IconButton>
      )}
    </header>
  );
}

function SearchField() {
  const { workspace, state, view } = useWorkspace();
  const { globalSearch } = state;
  const { query } = view.search;
  // Focus and click both open the global search, because a click on a field that already has focus
  // fires no focus event. The shortcut hint gives way to the clear button once there is text.
  // Saving a search stays enabled while a save is running, but is disabled during other work on
  // saved searches.
  return (
    <div className="search-field">
      <Search />
      <input
        id={SCREEN.search}
        type="text"
        aria-label="Поиск писем"
        aria-keyshortcuts="Control+F Meta+F"
        placeholder={globalSearch ? 'Тема, отправитель, текст' : 'Поиск по всем ящикам'}
        maxLength={300}
        autoComplete="off"
        spellCheck={false}
        value={query}
        onFocus={workspace.openGlobalSearch}
        onClick={workspace.openGlobalSearch}
        onChange={(event) => workspace.typeSearch(event.target.value)}
        onKeyDown={(event) => {
          // Enter also confirms a word in an input method editor. The isComposing test keeps that
          // key press from starting the search.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) workspace.commitSearch();
        }}
      />
      {query ? (
        <IconButton
          label="Очистить поиск"
          className="small"
          onClick={() => {
            // Outside the global search the query belongs to the current list. Clearing it leaves
            // the focus alone, since focusing the field would open the global search.
            if (!globalSearch) {
              workspace.changeSearch(() => ({ query: '' }));
              return;
            }
            workspace.typeSearch('');
            // The clear button disappears with the text, so the focus has to move back to the
            // field or it would be lost.
            focusSearchField();
          }}
        >
          <X />
        </IconButton>
      ) : (
        !globalSearch && <kbd>{SHORTCUT_MODIFIER_LABEL} F</kbd>
      )}
      {view.liveList &&
        !view.emptyGlobalSearch &&
        offers('saveMailSearch') &&
        hasSearchCriteria(view.criteria) && (
          <SaveSearchControl
            suggestedName={defaultSavedSearchName(view.criteria)}
            onSave={workspace.saveSearch}
            disabled={state.savedSearchWork !== undefined && state.savedSearchWork !== 'save'}
          />
        )}
      {view.accounts.length > 0 && hasDialog('searchOptions') && (
        <IconButton label="Параметры поиска" className="small" onClick={workspace.openSearchOptions}>
          <SlidersHorizontal />
        </IconButton>
      )}
    </div>
  );
}

function Filters() {
  const { workspace, state, view } = useWorkspace();
  const { options, unreadOnly, query } = view.search;
  const scopeLine = searchScopeLine(state, view);
  // True only for the inbox with nothing narrowing it, where the inbox's unread total fits the
  // list. The unread filter is not tested, so the number stays on its button while that filter is
  // on.
  const plainInbox =
    !state.globalSearch &&
    view.listMode !== 'folder' &&
    view.listingFolder === 'INBOX' &&
    !view.starredView &&
    !query &&
    !scopeLine &&
    !options.attachmentsOnly &&
    !options.recentDays;
  // The quick filters appear for a live list, and in the demo only during a global search. The
  // "recent" button lights up for exactly 7 days: a range of 30 set elsewhere leaves it off,
  // though it still counts as a filter in plainInbox.
  return (
    <>
      {scopeLine && (
        <p className="search-scope">
          <span className="ellipsis" title={scopeLine}>
            {scopeLine}
          </span>
          <button
            type="button"
            className="link-button"
            aria-label={state.globalSearch ? 'Сбросить фильтры' : undefined}
            onClick={() => {
              // The same button has two effects. A global search resets its quick filters, while
              // another list gets the empty options and keeps the typed query.
              if (state.globalSearch) workspace.resetQuickFilters();
              else workspace.changeSearch(() => ({ options: EMPTY_SEARCH.options }));
            }}
          >
            Сбросить
          </button>
        </p>
      )}
      {(view.liveList || (state.demo && state.globalSearch)) && (
        <QuickSearchFilters
          unreadOnly={unreadOnly}
          attachmentsOnly={Boolean(options.attachmentsOnly)}
          recent={options.recentDays === 7}
          advanced={Boolean(state.globalSearch && scopeLine)}
          unreadCount={plainInbox ? inboxUnreadTotal(state, view) : 0}
          onToggle={workspace.toggleQuickFilter}
          onReset={workspace.resetQuickFilters}
          actions={<SelectionToggle />}
        />
      )}
    </>
  );
}
