/*
 * Lays out the list pane: heading, search, filters, selection tools, status lines, the scrolling
 * list and a footer with the connection state. The pane handles keys and focus for everything
 * inside it: keys go to handleListKey, and focus that leaves may close an empty search. The
 * notices are computed here for the footer's dot, while ListStatus derives its own from the same
 * workspace. The contents read the workspace themselves, so few props are passed.
 */
import { ArchiveRestore, ArrowRightLeft, RefreshCw, Rows3, X } from 'lucide-react';
import { useRef } from 'react';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { isSelecting } from '../../model/selection.ts';
import { ListFilters, SearchField, SearchScope } from '../../search/search-field.tsx';
import { LANDMARKS } from '../../workspace/landmarks.ts';
import { connectionText, isSendingChanges, listTitle, listTotal } from '../../workspace/list-texts.ts';
import { PaneResizeHandle } from '../../workspace/pane-resize-handle.tsx';
import { useWorkspace } from '../../workspace/workspace.ts';
import { RowMenu, SelectionToggle, SelectionToolbar } from '../selection/selection-controls.tsx';
import { GroupingControl } from './group-section.tsx';
import { ListBody } from './list-body.tsx';
import { handleListKey } from './list-keys.ts';
import { listNotices } from './list-notices.ts';
import { ListStatus } from './list-status.tsx';
import { useSteadyTop } from './steady-top.ts';
import './message-list.css';

export function MessageListPane() {
  const { workspace, state, view } = useWorkspace();
  const { feed } = state;
  // Tells whether the focus is moving because of the Tab key. The key press sets it, the blur that
  // follows reads it, and the next focus clears it. A ref is enough, as nothing drawn depends on
  // it.
  const tabbed = useRef(false);
  // Switching between the regular and the compact view changes the height of the rows, so the view
  // is the value to watch here.
  useSteadyTop(state.appearance.messageListView);
  const connection = connectionText(state, view);
  const notices = listNotices(state, view);
  // Only `retry` counts as a failure. Mailboxes that wait for a sign-in make the dot offline, but
  // not failed.
  const failed = notices.some(({ remedy }) => remedy === 'retry');
  // Any one reason is enough: a stored copy in use, a notice of any remedy, or no account in view.
  const isOffline = feed.offlineAccounts.length > 0 || notices.length > 0 || view.accountsInView.length === 0;
  // Includes changes still being sent, unlike `refreshing` in the heading, so the dot can show
  // work while the refresh icon stands still. Any notice suppresses the working mark.
  const working = isSendingChanges(state) || feed.loading || feed.refreshing;
  return (
    <section
      id="message-list-pane"
      className="message-list-pane"
      aria-label="Список писем"
      data-pane="messages"
      data-message-list-view={state.appearance.messageListView}
      data-reader-open={state.openMessage ? true : undefined}
      onKeyDown={(event) => {
        // Noted before the list handles the key, since handling Tab may already move the focus.
        // Shift+Tab leads backwards and doesn't count.
        tabbed.current = event.key === 'Tab' && !event.shiftKey;
        // The handler expects the browser's own event. A key that the list used is stopped here,
        // so that handlers further out don't act on it as well.
        if (handleListKey(workspace, event.nativeEvent)) event.stopPropagation();
      }}
      onFocus={() => {
        // React's focus event bubbles, so focus on any element in the pane resets the mark. It
        // comes after the blur, which has read the mark by then.
        tabbed.current = false;
      }}
      onBlur={({ currentTarget, target, relatedTarget }) => {
        // The element stays focused when the whole window loses the focus.
        if (document.activeElement === target) return;
        // The list lies inside the pane, so `contains` alone would treat going there as staying.
        // Replacing it with `null` makes `contains` false, and the empty search is left. A mouse
        // click from the search field on a filter keeps the filter as `next`, and the search stays
        // open.
        const next = relatedTarget?.closest(`#${LANDMARKS.list}`) ? null : relatedTarget;
        // With the mouse, the user may go on to a filter of the search, so it stays open. The Tab key leads into the
        // list and closes an empty search.
        if (tabbed.current || !currentTarget.contains(next)) workspace.search.leaveEmptySearch();
      }}
    >
      <ListHeading />
      <SearchField />
      <SearchScope />
      <div className="list-filters">
        <ListFilters actions={<SelectionToggle />} />
        {view.groupingAvailable && (
          <GroupingControl mode={view.listMode} onChange={workspace.changeGrouping} />
        )}
      </div>
      <SelectionToolbar />
      <ListStatus />
      <div
        id={LANDMARKS.list}
        tabIndex={-1}
        className="message-list"
        aria-busy={feed.loading || view.searchTyping}
        data-selecting={isSelecting(state.selection, view.signature) || undefined}
      >
        <ListBody />
      </div>
      <RowMenu />
      <footer id={LANDMARKS.listEnd} tabIndex={-1} className="list-foot">
        <i
          className="dot"
          data-working={(working && notices.length === 0) || undefined}
          data-offline={isOffline || undefined}
          data-failed={failed || undefined}
        />
        <span>{connection}</span>
      </footer>
      <PaneResizeHandle pane="messages" controls="message-list-pane" />
    </section>
  );
}

/**
 * The buttons depend on the view. Drafts are refreshed through the state snapshot, and only if
 * some account shares them, while other views refresh the mail itself.
 */
function ListHeading() {
  const { workspace, state, view } = useWorkspace();
  const { feed, globalSearch } = state;
  // Serves both as the pressed state and to choose the opposite view on a click.
  const compact = state.appearance.messageListView === 'compact';
  const title = listTitle(state, view);
  // Either part may be missing. The dot between them needs both, and without `origin` the count
  // takes over the class that shortens long text.
  const { origin, count } = listTotal(state, view);
  // Covers the first load and later refreshes. The list body shows its spinner only for the
  // former, so during a refresh this icon is the heading's sign of progress.
  const refreshing = feed.loading || feed.refreshing;
  return (
    <header className="list-heading" data-search={globalSearch ? true : undefined}>
      <div>
        <h2 id={LANDMARKS.heading} data-focus-home tabIndex={-1} title={title} className="ellipsis">
          {title}
        </h2>
        <small aria-live={globalSearch ? 'polite' : undefined}>
          <span className="ellipsis">{origin}</span>
          {origin && count && ' · '}
          <span className={origin ? undefined : 'ellipsis'}>{count}</span>
        </small>
      </div>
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
      {view.draftsView && view.desktop && (
        <IconButton label="Перенести черновики" onClick={() => workspace.openModal('draftTransfer', {})}>
          <ArrowRightLeft />
        </IconButton>
      )}
      {!view.draftsView && (
        <IconButton
          label="Обновить почту"
          disabled={!view.desktop || !view.feedEnabled}
          busy={refreshing}
          onClick={workspace.messages.refreshMail}
        >
          <RefreshCw className={refreshing ? 'spin' : ''} />
        </IconButton>
      )}
      {globalSearch && (
        <IconButton label="Закрыть поиск" onClick={workspace.search.closeGlobalSearch}>
          <X />
        </IconButton>
      )}
      {view.desktop && (
        <IconButton
          label="Восстановить письма из копии"
          onClick={() => workspace.openModal('mailBackup', {})}
        >
          <ArchiveRestore />
        </IconButton>
      )}
    </header>
  );
}
