import { ArchiveRestore, ArrowRightLeft, RefreshCw, Rows3, Search, SlidersHorizontal, X } from 'lucide-react';
import { inboxUnreadTotal } from '../folders/sidebar-folders.ts';
import { offers } from '../kit/bridge.ts';
import { IconButton } from '../kit/icon-button.tsx';
import { SHORTCUT_MODIFIER_LABEL } from '../kit/platform.ts';
import { FilterButton, QuickSearchFilters } from '../search/quick-search-filters.tsx';
import { SaveSearchControl } from '../search/save-search-control.tsx';
import { defaultSavedSearchName, hasSearchCriteria } from '../search/search-criteria.ts';
import { hasDialog } from '../workspace/dialogs.tsx';
import { focusSearchField, LANDMARKS } from '../workspace/landmarks.ts';
import { PaneResizeHandle } from '../workspace/pane-resize-handle.tsx';
import { useWorkspace } from '../workspace/workspace.ts';
import { EMPTY_SEARCH } from '../workspace/workspace-state.ts';
import { GroupingControl } from './group-section.tsx';
import { ListBody } from './list-body.tsx';
import { ListNotices } from './list-notices.tsx';
import { connectionText, listTitle, listTotal, searchScopeLine, showsWholeInbox } from './list-texts.ts';
import { stepThroughRows } from './row-focus.ts';
import { isSelecting } from './selection.ts';
import { RowMenu, SelectionToggle, SelectionToolbar } from './selection-controls.tsx';
import { handleListKey } from './selection-keys.ts';

export function MessageListPane() {
  const { workspace, state, view } = useWorkspace();
  const { feed } = state;
  const connection = connectionText(state, view);
  const working =
    !state.demo && (state.snapshot.mailMutations.pending > 0 || feed.loading || feed.refreshing);
  return (
    <section
      id="message-list-pane"
      className="message-list-pane"
      aria-label="Список писем"
      data-pane="messages"
      data-message-list-view={state.appearance.messageListView}
      data-reader-open={state.openMessage ? true : undefined}
      onKeyDown={(event) => {
        const { nativeEvent } = event;
        if (stepThroughRows(nativeEvent) || handleListKey(workspace, nativeEvent)) event.stopPropagation();
      }}
    >
      <ListHeading />
      <SearchField />
      <SearchScope />
      <div className="list-filters">
        <Filters />
      </div>
      <SelectionToolbar />
      <ListNotices />
      <div
        id={LANDMARKS.list}
        className="message-list"
        aria-busy={feed.loading || view.searchTyping}
        data-selecting={isSelecting(state.selection, view.signature) || undefined}
      >
        <ListBody />
      </div>
      <RowMenu />
      <footer className="list-foot">
        <i
          data-working={(working && feed.errors.length === 0) || undefined}
          data-offline={feed.offlineAccounts.length > 0 || undefined}
          data-failed={(!state.demo && feed.errors.length > 0) || undefined}
        />
        <span className="ellipsis" title={connection}>
          {connection}
        </span>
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
  const refreshing = feed.loading || feed.refreshing;
  return (
    <header className="list-heading">
      <div>
        <h2 id={LANDMARKS.heading} data-focus-home tabIndex={-1} title={title} className="ellipsis">
          {title}
        </h2>
        <small aria-live={globalSearch ? 'polite' : undefined}>{listTotal(state, view)}</small>
      </div>
      {view.groupingAvailable && <GroupingControl mode={view.listMode} onChange={workspace.changeGrouping} />}
      <IconButton
        label="Компактный вид списка писем"
        title={compact ? 'Вернуть обычный вид' : 'Включить компактный вид'}
        pressed={compact}
        onClick={() => workspace.changeAppearance({ messageListView: compact ? 'regular' : 'compact' })}
      >
        <Rows3 />
      </IconButton>
      {view.draftsView && view.accounts.some((account) => account.sharedDrafts) && (
        <IconButton
          label="Обновить черновики"
          onClick={() => workspace.reporting(workspace.refreshStateSnapshot())}
        >
          <RefreshCw />
        </IconButton>
      )}
      {view.draftsView && !state.demo && offers('previewDraftImport') && hasDialog('draftTransfer') && (
        <IconButton label="Перенести черновики" onClick={() => workspace.openDialog('draftTransfer', {})}>
          <ArrowRightLeft />
        </IconButton>
      )}
      {!view.draftsView && (
        <IconButton
          label="Обновить почту"
          disabled={!view.feedEnabled}
          busy={refreshing || feed.loadingMore}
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
      {!state.demo && offers('restoreMailBackup') && hasDialog('mailBackup') && (
        <IconButton
          label="Восстановить письма из копии"
          onClick={() => workspace.openDialog('mailBackup', {})}
        >
          <ArchiveRestore />
        </IconButton>
      )}
    </header>
  );
}

function SearchField() {
  const { workspace, state, view } = useWorkspace();
  const { globalSearch } = state;
  const { query } = view.search;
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
        onFocus={workspace.openGlobalSearch}
        onClick={workspace.openGlobalSearch}
        onChange={(event) => workspace.typeSearch(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) workspace.commitSearch();
        }}
      />
      {query ? (
        <IconButton
          label="Очистить поиск"
          className="small"
          onClick={() => {
            if (!globalSearch) {
              workspace.changeSearch(() => ({ query: '' }));
              return;
            }
            workspace.typeSearch('');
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

/** What narrows the list besides the filters below, and the way out of it. */
function SearchScope() {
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
          if (state.globalSearch) workspace.resetQuickFilters();
          else workspace.changeSearch(() => ({ options: EMPTY_SEARCH.options }));
        }}
      >
        Сбросить
      </button>
    </p>
  );
}

function Filters() {
  const { workspace, state, view } = useWorkspace();
  const { options, unreadOnly } = view.search;
  const unread = showsWholeInbox(state, view) ? inboxUnreadTotal(state, view) : 0;
  if (view.liveList || (state.demo && state.globalSearch)) {
    return (
      <QuickSearchFilters
        unreadOnly={unreadOnly}
        attachmentsOnly={Boolean(options.attachmentsOnly)}
        recent={options.recentDays === 7}
        advanced={Boolean(state.globalSearch && searchScopeLine(state, view))}
        unreadCount={unread}
        onToggle={workspace.toggleQuickFilter}
        onReset={workspace.resetQuickFilters}
        actions={<SelectionToggle />}
      />
    );
  }
  const emptyGroup = state.scope.groupId !== undefined && view.accountsInView.length === 0;
  if (view.draftsView || emptyGroup) return null;
  return (
    <>
      <FilterButton pressed={!unreadOnly} onClick={workspace.resetQuickFilters}>
        Все письма
      </FilterButton>
      <FilterButton pressed={unreadOnly} onClick={() => !unreadOnly && workspace.toggleQuickFilter('unread')}>
        Непрочитанные {unread > 0 && <span className="count">{unread}</span>}
      </FilterButton>
      <SelectionToggle />
    </>
  );
}
