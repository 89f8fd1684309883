/*
 * Turns the current state and view into the list's visible texts and a few yes-or-no answers. The
 * functions change nothing and keep nothing, so each redraw can call them again. Several build on
 * one another: filtersActive counts a non-empty searchScopeLine as a filter, and showsWholeInbox
 * relies on filtersActive. Most are chains of early returns, so the order of the tests decides
 * which text wins when several conditions hold.
 */
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { pluralRu } from '../kit/format.ts';
import { selectedAccountFolders } from '../model/known-folders.ts';
import { filterSummaryLabel } from '../model/search-criteria.ts';
import { sidebarFolders } from '../model/sidebar-folders.ts';
import { DEFAULT_FOLDERS } from '../model/standard-folders.ts';
import type { WorkspaceState } from './workspace-state.ts';
import type { WorkspaceView } from './workspace-view.ts';

export function viewFolderLabel(state: WorkspaceState): string {
  const { folder, exactFolder, scope, inboxUnread } = state;
  // A folder id that is not among the standard ones is shown as it stands.
  if (!exactFolder) return DEFAULT_FOLDERS.find(({ id }) => id === folder)?.label ?? folder;
  // An exact folder is a path within an account, so its name comes from that account's folder
  // tree. If the tree has no such path, the path itself is the label.
  const folders = sidebarFolders(selectedAccountFolders(state), inboxUnread[scope.accountId ?? '']);
  return folders.find(({ path }) => path === folder)?.name ?? folder;
}

export function listTitle(state: WorkspaceState, view: WorkspaceView): string {
  if (view.activeSearch) return view.activeSearch.name;
  if (state.globalSearch) return 'Поиск писем';
  // Drafts and starred messages can span folders too, but they keep their own folder label.
  if (view.spansFolders && !view.draftsView && !view.starredView) return 'Поиск по папкам';
  return viewFolderLabel(state);
}

/** Describes the criteria of the list, without the quick filters. */
export function searchScopeLine(state: WorkspaceState, { search, starredView }: WorkspaceView): string {
  return filterSummaryLabel(search.options, !state.globalSearch && !starredView);
}

export function filtersActive(state: WorkspaceState, view: WorkspaceView): boolean {
  const { query, options } = view.search;
  // Boolean reduces the mix of strings, numbers and flags to one answer. A query of nothing but
  // spaces doesn't count, and neither does the unread filter, which is not tested here.
  return Boolean(
    state.globalSearch ||
      query.trim() ||
      searchScopeLine(state, view) ||
      options.attachmentsOnly ||
      options.recentDays,
  );
}

/** Only in a plain inbox does the unread count describe the list. */
export function showsWholeInbox(state: WorkspaceState, view: WorkspaceView): boolean {
  const inbox = view.listingFolder === 'INBOX' && view.listMode !== 'folder' && !view.starredView;
  return inbox && !filtersActive(state, view);
}

/** The heading's second line: where the messages or drafts come from, and how many there are. */
export function listTotal(state: WorkspaceState, view: WorkspaceView): { origin: string; count: string } {
  const { globalSearch, feed } = state;
  const origin = listOrigin(state, view);
  // With no search entered yet there is nothing to count, so this test comes before the one for
  // loading.
  if (view.emptyGlobalSearch) return { origin, count: '' };
  const busy = view.searchTyping || feed.loading;
  if (busy) return { origin, count: globalSearch ? 'Поиск…' : 'Обновление…' };
  const count = view.draftsView
    ? pluralRu(view.listedDrafts.length, 'черновик', 'черновика', 'черновиков')
    : pluralRu(view.total, 'письмо', 'письма', 'писем');
  // Applies only to starred messages outside a saved search. Otherwise the origin line or the
  // title names the place.
  const where = view.allFolders ? ' во всех папках' : ' во входящих';
  return { origin, count: count + (view.starredView && !view.activeSearch ? where : '') };
}

function listOrigin(state: WorkspaceState, view: WorkspaceView): string {
  if (state.globalSearch) return 'Все ящики и папки';
  if (view.listMode === 'folder') return 'Все папки';
  // An ordinary list needs no origin, because its title already names the folder.
  if (!view.activeSearch) return '';
  return view.allFolders ? 'Все папки' : viewFolderLabel(state);
}

export function connectionText(state: WorkspaceState, view: WorkspaceView): string {
  const { feed, demo, scope, snapshot } = state;
  if (demo) return 'Демонстрационные письма';
  if (isSendingChanges(state)) return 'Изменения сохранены локально. Синхронизация с почтой…';
  if (snapshot.mailMutations.pending > 0) return 'Изменения сохранены локально.';
  // The wording depends on what is on screen: with at least one message listed, only part of the
  // mail is missing.
  const failed = view.messages.length > 0 ? 'Часть почты недоступна' : 'Не удалось получить письма';
  // Failures are tested before loading, so a retry doesn't hide the error text while it runs.
  if (isFeedFailing(state)) return failed;
  if (feed.loading) return 'Подключаемся к серверу';
  if (feed.refreshing) return 'Обновляем письма…';
  // Stored letters are shown, so no secure connection may be claimed.
  if (feed.offlineAccounts.length > 0) return failed;
  if (scope.groupId && view.accountsInView.length === 0) return 'Нет подключённых аккаунтов в группе';
  return view.accounts.length > 0 ? 'Письма через защищённое соединение' : 'Аккаунт ещё не подключён';
}

/** Whether changes are being sent to a server. Changes of mailboxes without a sign-in only wait. */
export function isSendingChanges({ snapshot: { accounts, mailMutations } }: WorkspaceState): boolean {
  const { pending, waitingAccounts = [] } = mailMutations;
  const onlyWaits = (id: string) => accounts.some((account) => account.id === id && account.isReleased);
  // The length test is needed because every() is true for an empty list. With two changes pending
  // and only "a" waiting, a released "a" gives false. If "b" waits too and is not released, the
  // result is true.
  return pending > 0 && !(waitingAccounts.length > 0 && waitingAccounts.every(onlyWaits));
}

/**
 * Stored copies count as a failure only when copiesToTell reports them. Other offline accounts are
 * left to the later test in connectionText.
 */
export const isFeedFailing = (state: WorkspaceState): boolean =>
  state.feed.errors.length > 0 || copiesToTell(state).length > 0;

/** Accounts shown from their stored letters, if the user should be told so. */
export const copiesToTell = ({ feed, connectivityProblem }: WorkspaceState): readonly string[] =>
  connectivityProblem || feed.tellsCopies ? feed.offlineAccounts : [];

export function failureLines(
  errors: WorkspaceState['feed']['errors'],
  accounts: readonly PublicMailAccount[],
): string[] {
  return errors.map(({ accountId, message }) => {
    // The account may no longer be in the list. Its message is then shown without an address.
    const account = accounts.find(({ id }) => id === accountId);
    return account ? `${account.email}: ${message}` : message;
  });
}
