import type { MessageSummary } from '../../../shared/mail/message.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { messageKey } from '../../model/message-keys.ts';
import { collapseEmailCopies, mergeMessageSummaries } from '../../model/message-lists.ts';
import { filterSummaryLabel } from '../../model/search-criteria.ts';
import { type MessageSelection, selectionKey } from '../../model/selection.ts';
import { focusListHeading } from '../../workspace/landmarks.ts';
import { failureLines, viewFolderLabel } from '../../workspace/list-texts.ts';
import { readerClosed } from '../../workspace/navigation.ts';
import { isNarrowLayout } from '../../workspace/pane-layout.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { WorkspaceState } from '../../workspace/workspace-state.ts';
import type { WorkspaceView } from '../../workspace/workspace-view.ts';
import { collectSenderMessages, isFrom } from './sender-walk.ts';

export function createSenderSelection(workspace: WorkspaceBase) {
  const { get, set, view } = workspace;

  /** Selects all messages of a sender on all pages. Ending the selection also stops the collecting. */
  async function selectAllFromSender(message: MessageSummary, sender: string): Promise<void> {
    const address = sender.trim().toLowerCase();
    const { spansFolders, signature, listQuery } = view();
    const pending: MessageSelection = {
      view: signature,
      keys: new Set(),
      mode: 'gesture',
      anchor: messageKey(message),
      sender: { address, scope: searchedScope(get(), view()) },
    };
    set({ selection: pending, rowMenu: undefined, errorText: '' });
    if (isNarrowLayout()) {
      set(readerClosed(get()));
      focusListHeading();
    }
    const walk = new AbortController();
    const unsubscribe = workspace.subscribe(() => {
      if (get().selection !== pending) walk.abort();
    });
    try {
      const found = await collectSenderMessages(workspace.mail, listQuery, address, walk.signal);
      if (get().selection !== pending) return;
      // A list of unread letters also shows those that were just read, and the server no longer finds them.
      const justRead = view().messages.filter(
        (shown) => listQuery.unreadOnly && shown.read && isFrom(shown, address),
      );
      const all = mergeMessageSummaries(justRead, found.messages);
      const kept = spansFolders ? collapseEmailCopies(all) : all;
      const messages = new Map(kept.map((candidate) => [selectionKey(candidate, spansFolders), candidate]));
      set({
        selection: {
          ...pending,
          keys: new Set(messages.keys()),
          sender: { address, scope: pending.sender?.scope ?? '', messages },
        },
        errorText: failureLines(found.errors, view().accounts).join('\n'),
      });
    } catch (failure) {
      if (get().selection === pending) set({ selection: undefined, errorText: errorMessage(failure) });
    } finally {
      unsubscribe();
    }
  }

  return { selectAllFromSender };
}

/** Describes the folders and filters that are searched. */
function searchedScope(state: WorkspaceState, view: WorkspaceView): string {
  const { scope, globalSearch } = state;
  const { options, unreadOnly } = view.search;
  const group = view.groups.find(({ id }) => id === scope.groupId);
  const account = view.accounts.find(({ id }) => id === scope.accountId);
  const parts = [
    globalSearch ? 'Все ящики' : (group?.name ?? account?.email ?? 'Все ящики'),
    view.spansFolders ? 'Все папки' : viewFolderLabel(state),
    view.activeSearch?.name,
    view.highlightQuery && `Поиск «${view.highlightQuery}»`,
    filterSummaryLabel(options, false),
    unreadOnly && 'Непрочитанные',
    view.starredView && 'Избранное',
    options.attachmentsOnly && 'С вложениями',
    options.recentDays && 'За 7 дней',
  ];
  return parts.filter(Boolean).join(' · ');
}
