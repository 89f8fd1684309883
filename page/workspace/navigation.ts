import type { GroupingMode } from '../model/grouping.ts';
import { messageKey } from '../model/message-keys.ts';
import { filterSummaryLabel } from '../model/search-criteria.ts';
import type { DialogActions } from './dialog-actions.ts';
import type { ComposeAction, SettingsTab } from './dialog-requests.ts';
import { scrollListToTop } from './landmarks.ts';
import type { SnapshotKeeper } from './snapshot-keeper.ts';
import type { Toasts } from './toasts.ts';
import type { WorkspaceCore } from './workspace-core.ts';
import { EMPTY_SEARCH, type MailScope, type WorkspaceState } from './workspace-state.ts';

/** The state after closing the reader. The new revision makes answers for a letter that was still loading void. */
export function readerClosed(state: WorkspaceState): Partial<WorkspaceState> {
  return {
    openMessage: undefined,
    reading: 'complete',
    openRevision: state.openRevision + 1,
    imageOverride: undefined,
    autoAdvance: undefined,
    readingWalk: undefined,
    dialogs: withoutPreview(state),
  };
}

export function withoutPreview({ dialogs }: WorkspaceState): WorkspaceState['dialogs'] {
  return dialogs.some(({ key }) => key === 'attachmentPreview')
    ? dialogs.filter(({ key }) => key !== 'attachmentPreview')
    : dialogs;
}

/** Closes the reader if it shows one of these messages, and returns whether it did. */
export function closeReaderOf({ get, set }: WorkspaceCore, keys: ReadonlySet<string>): boolean {
  const { openMessage } = get();
  if (!openMessage || !keys.has(messageKey(openMessage))) return false;
  set(readerClosed(get()));
  return true;
}

/** Messages that the user has moved or deleted leave the list at once, even under the pointer. */
export function dropHeldRows({ get, set }: WorkspaceCore, keys: ReadonlySet<string>): void {
  const { heldRows } = get();
  if (!heldRows) return;
  const messages = heldRows.messages.filter((message) => !keys.has(messageKey(message)));
  set({ heldRows: { ...heldRows, messages } });
}

/** The state that every change to another list resets. */
export function listLeft(state: WorkspaceState): Partial<WorkspaceState> {
  return { ...readerClosed(state), selection: undefined, rowMenu: undefined, errorText: '' };
}

export function createNavigation(workspace: WorkspaceCore & Toasts & DialogActions & SnapshotKeeper) {
  const { get, set, view, showToast, openModal } = workspace;

  function searchesCleared({ activeSearchId, localSearch }: WorkspaceState): Partial<WorkspaceState> {
    const { query, options } = localSearch;
    // After a saved search was removed while it was shown, its criteria remain, and the list has no filter to clear them.
    const isSaved = activeSearchId || query || filterSummaryLabel(options, true);
    return {
      globalSearch: undefined,
      ...(isSaved && { activeSearchId: undefined, localSearch: EMPTY_SEARCH }),
    };
  }

  function openMailScope(scope: MailScope): void {
    set({
      ...listLeft(get()),
      ...searchesCleared(get()),
      scope,
      folder: 'INBOX',
      exactFolder: false,
      expandedGroups: new Set(),
      foldersPaneOpen: false,
    });
    scrollListToTop();
  }

  const openAccount = (accountId?: string) => openMailScope(accountId ? { accountId } : {});

  function openFolder(folder: string, exactFolder = false): void {
    const cleared = searchesCleared(get());
    const localSearch = cleared.localSearch ?? get().localSearch;
    const { allFolders, ...options } = localSearch.options;
    set({
      ...listLeft(get()),
      ...cleared,
      localSearch: { ...localSearch, options },
      folder,
      exactFolder,
      foldersPaneOpen: false,
    });
    scrollListToTop();
  }

  /** Follows a folder that got another name or place. */
  const switchFolder = (folder: string) => set({ ...listLeft(get()), folder });

  const closeOpenMessage = () => set(readerClosed(get()));

  function startCompose(): void {
    if (get().demo) showToast('Для отправки писем выйдите из демо и подключите почту.');
    else if (view().accounts.length === 0) openAddAccount();
    else openModal('compose', {});
  }

  /**
   * Waits for the newest snapshot: just after the composer has closed, the list still holds the draft's former text,
   * and typing on it would overwrite the last save.
   */
  async function openDraft(id: string): Promise<void> {
    const { drafts } = await workspace.awaitSnapshot();
    const draft = drafts.find((entry) => entry.id === id);
    if (draft) openModal('compose', { draft });
  }

  function startReply(message: ComposeAction['message'], mode: ComposeAction['mode']): void {
    if (get().demo) {
      showToast('Отправка отключена в демо. Подключите почтовый аккаунт.');
      return;
    }
    // The list's summary lacks text and files, so an answer waits until the letter is read.
    if (get().reading !== 'complete') return;
    showToast('');
    openModal('compose', { action: { message, mode } });
  }

  const openAddAccount = () => openModal('account', {});
  function openSettings(tab: SettingsTab = 'sync', calendarMonth?: string): void {
    openModal('settings', { tab, ...(calendarMonth !== undefined && { calendarMonth }) });
    if (window.velmora && !get().demo) void workspace.reporting(workspace.refreshStateSnapshot());
  }

  /** The address book belongs to a sync account. Without one, the sync settings open. */
  function openAddressBook(): void {
    if (view().syncOwner) openModal('addressBook', {});
    else openSettings('sync');
  }

  /** In a narrow window the folders cover the list. */
  function closeFolders(): void {
    if (get().foldersPaneOpen) set({ foldersPaneOpen: false });
  }

  /** Shows the demo in place of the user's own mail, or ends it. */
  function setDemo(demoOpen: boolean): void {
    set({ demoOpen });
    openAccount();
  }

  function changeGrouping(listMode: GroupingMode): void {
    if (listMode === get().listMode) return;
    set({ ...listLeft(get()), listMode, expandedGroups: new Set() });
    scrollListToTop();
  }

  function toggleGroup(key: string): void {
    set({ expandedGroups: get().expandedGroups.symmetricDifference(new Set([key])) });
  }

  return {
    changeGrouping,
    toggleGroup,
    openMailScope,
    openAccount,
    openFolder,
    switchFolder,
    closeOpenMessage,
    startCompose,
    openDraft,
    startReply,
    openAddAccount,
    openSettings,
    openAddressBook,
    closeFolders,
    setDemo,
  };
}
