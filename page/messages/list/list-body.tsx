/*
 * Decides what fills the list: a progress placeholder, a hint, draft rows, or letters followed by
 * a button for the next page. ListBody checks the states in order and returns at the first that
 * fits, so an earlier state hides the later ones. Everything is read from the workspace;
 * ListedMessages and LoadMore read it again for themselves and take no props. Loading a further
 * page keeps the rows in place, and after a keyboard click the focus moves on to the first new
 * letter.
 */
import { LoaderCircle } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { shownGroups } from '../../model/grouping.ts';
import { messageKey } from '../../model/message-keys.ts';
import { LANDMARKS } from '../../workspace/landmarks.ts';
import { filtersActive, isFeedFailing } from '../../workspace/list-texts.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import { hasNextPage } from '../feed/feed-merge.ts';
import { DraftRows } from './draft-rows.tsx';
import { GroupedList } from './grouped-list.tsx';
import { listNotices } from './list-notices.ts';
import { MessageList } from './message-list.tsx';
import { focusMessage } from './row-focus.ts';

export function ListBody() {
  const { workspace, state, view } = useWorkspace();
  const { starting, feed, globalSearch, scope } = state;
  // An empty global search passes this check even while the feed loads, so its hint appears and
  // not a spinner. `feed.refreshing` isn't tested: a refresh leaves the present rows visible.
  if (starting || (feed.loading && !view.emptyGlobalSearch) || view.searchTyping) {
    return (
      <Placeholder>
        <LoaderCircle className="spin" />
        <p>{starting ? 'Открываем почту…' : globalSearch ? 'Ищем письма…' : 'Получаем письма…'}</p>
      </Placeholder>
    );
  }
  // Without accounts there is nothing to search, so the hint is skipped and control can reach
  // EmptyList, which offers to connect a mailbox.
  if (view.emptyGlobalSearch && view.accounts.length > 0) {
    return (
      <Placeholder title="Найдите письмо">
        <p>Введите тему, имя отправителя или текст. Можно начать с фильтра.</p>
      </Placeholder>
    );
  }
  if (scope.groupId && !globalSearch && view.accountsInView.length === 0) {
    // The group may no longer be in the view's groups. The text is still shown then, but without
    // the button, which needs the group.
    const group = view.groups.find(({ id }) => id === scope.groupId);
    return (
      <Placeholder title="В группе нет аккаунтов">
        <p>Добавьте аккаунты в эту группу или её подгруппы.</p>
        {group && (
          <button type="button" className="button" onClick={() => workspace.openModal('group', { group })}>
            Настроить группу
          </button>
        )}
      </Placeholder>
    );
  }
  if (view.draftsView) {
    if (view.listedDrafts.length > 0) return <DraftRows drafts={view.listedDrafts} />;
    return (
      <Placeholder title="Здесь ваши черновики">
        <p>Сохраните письмо, чтобы вернуться к нему позже.</p>
        <button type="button" className="button" onClick={workspace.startCompose}>
          Написать письмо
        </button>
      </Placeholder>
    );
  }
  // A new signature remounts ListedMessages, so the sections that MessageList keeps in its state
  // start afresh for another view. LoadMore has no such key and keeps its refs.
  return (
    <>
      <ListedMessages key={view.signature} />
      <LoadMore />
    </>
  );
}

function ListedMessages() {
  const { state, view } = useWorkspace();
  // With a failing feed, no letters doesn't mean an empty mailbox, so nothing is drawn here and
  // the notices above the list explain it.
  if (view.messages.length === 0) return !isFeedFailing(state) && <EmptyList />;
  if (view.listMode === 'list') return <MessageList messages={view.messages} />;
  return <GroupedList groups={shownGroups(state, view)} />;
}

function LoadMore() {
  const { workspace, state, view } = useWorkspace();
  const { hasMore, loadingMore, cursor = {} } = state.feed;
  // The hook runs before the early return below. React needs the same hooks in each render, and
  // the focus must still move when the last page has removed the button.
  const goOnByKey = useFocusOnNextPage();
  // Mailboxes without a sign-in have only their stored letters.
  const mayHaveMore =
    hasNextPage(cursor) || listNotices(state, view).every(({ remedy }) => remedy === 'retry');
  // `every` is true for an empty array, so without notices `hasMore` alone decides. With no next
  // page in the cursor, a single `sync` or `accounts` notice hides the button.
  if (!hasMore || !mayHaveMore) return null;
  return (
    <button
      type="button"
      className="button plain load-more"
      disabled={loadingMore}
      onClick={({ detail }) => {
        // A click by keyboard has `detail` 0.
        if (detail === 0) goOnByKey();
        // After the last page the button is gone, and its focus would scroll the list back to the open letter.
        else document.getElementById(LANDMARKS.list)?.focus({ preventScroll: true });
        void workspace.messages.feed.loadMore();
      }}
    >
      {loadingMore && <LoaderCircle className="spin" />}
      {loadingMore ? 'Загрузка…' : 'Загрузить ещё'}
    </button>
  );
}

/** Call the returned function to focus the first letter of the next page as soon as it is loaded. */
function useFocusOnNextPage(): () => void {
  const { state, view } = useWorkspace();
  const { loadingMore } = state.feed;
  const { messages } = view;
  const before = useRef(messages);
  // A ref, because asking for the focus changes nothing on the screen. The click sets it before
  // loading begins, and the end of loading uses it up.
  const isAwaited = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the letters count when loading begins and ends
  useLayoutEffect(() => {
    // The effect runs when `loadingMore` changes. If loading begins with letters A and B and ends
    // with A, B and C, the first run stores A and B, and the second finds C as the first unknown
    // key.
    if (loadingMore) before.current = messages;
    if (loadingMore || !isAwaited.current) return;
    // Reset before the search for a new letter, so a page that brings none doesn't leave a request
    // that would take the focus after a later page.
    isAwaited.current = false;
    const known = new Set(before.current.map(messageKey));
    const first = messages.find((message) => !known.has(messageKey(message)));
    if (first) focusMessage(messageKey(first), 20);
  }, [loadingMore]);
  return () => {
    isAwaited.current = true;
  };
}

function EmptyList() {
  const { workspace, state, view } = useWorkspace();
  const connected = view.accounts.length > 0;
  const filtered = filtersActive(state, view);
  // A missing account outranks the filters in the title. The title for read mail is reached only
  // when `filtersActive` reports nothing, so unread-only by itself must not count there for it to
  // appear.
  const title = !connected
    ? 'Всё начинается с почты'
    : filtered
      ? 'Ничего не найдено'
      : view.search.unreadOnly
        ? 'Всё прочитано'
        : 'Здесь пока нет писем';
  const text = filtered
    ? 'Измените запрос или фильтры.'
    : connected
      ? 'Новые письма появятся здесь.'
      : 'Подключите первый аккаунт\u00a0— письма появятся здесь.';
  return (
    <Placeholder title={title}>
      <p>{text}</p>
      {!connected && (
        <button type="button" className="button" onClick={() => workspace.openAddAccount()}>
          Подключить почту
        </button>
      )}
    </Placeholder>
  );
}

function Placeholder({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <div className="list-placeholder">
      {title && <h3>{title}</h3>}
      {children}
    </div>
  );
}
