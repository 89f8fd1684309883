import type { DragEvent } from 'react';
import { samePath } from '../../../shared/mail/folder.ts';
import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { MessageDropBindings } from '../../folders/folder-drag.ts';
import { pluralRu } from '../../kit/format.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { messageKey } from '../../model/message-keys.ts';
import { areMessagesBusy, selectionKey } from '../../model/selection.ts';
import {
  DEFAULT_FOLDERS,
  type RealStandardFolderId,
  resolveDefaultFolders,
  standardFolderAt,
  takesNoLetters,
} from '../../model/standard-folders.ts';
import type { WorkspaceBase } from '../../workspace/workspace-base.ts';
import type { BulkOperations, Destinations } from '../actions/bulk-operations.ts';
import { selectedMessages } from './selection-actions.ts';

const MESSAGES_DRAG_TYPE = 'application/x-velmora-messages';

/** Moves messages by dragging rows onto folders. The drag itself carries only a type; the messages stay in the page. */
export function createMessageDrag(workspace: WorkspaceBase, { runBulkAction }: BulkOperations) {
  const { get, set, view } = workspace;
  let dragged: { view: string; messages: readonly MessageSummary[] } | undefined;

  function startMessageDrag(message: MessageSummary, event: DragEvent): void {
    const { selection } = get();
    if (areMessagesBusy(get()) || view().modalOpen || !view().feedEnabled) {
      event.preventDefault();
      return;
    }
    const selected = selectedMessages(workspace);
    const key = selection?.sender ? selectionKey(message, view().spansFolders) : messageKey(message);
    const messages = selected.length > 0 && selection?.keys.has(key) ? selected : [message];
    event.dataTransfer.effectAllowed = 'move';
    event.dataTransfer.setData(MESSAGES_DRAG_TYPE, 'move');
    event.dataTransfer.setDragImage(dragImage(messages.length), -12, -4);
    dragged = { view: view().signature, messages };
    set({ rowMenu: undefined });
  }

  function endMessageDrag(): void {
    dragged = undefined;
    if (get().dropTarget) set({ dropTarget: undefined });
  }

  /** The dragged messages that this folder accepts. */
  function droppable(event: DragEvent, folder: string, accountId: string | undefined): MessageSummary[] {
    const { signature, modalOpen } = view();
    if (!dragged || dragged.view !== signature || areMessagesBusy(get()) || modalOpen) return [];
    if (!event.dataTransfer.types.includes(MESSAGES_DRAG_TYPE)) return [];
    if (accountId && dragged.messages.some((message) => message.accountId !== accountId)) return [];
    const accountOf = (id: string) => view().accounts.find((account) => account.id === id);
    if (dragged.messages.some((message) => takesNoLetters(accountOf(message.accountId), folder))) return [];
    // Standard folders have other paths on many servers.
    const isThere = (message: MessageSummary) =>
      samePath(message.folder, folder) ||
      (!accountId && standardFolderAt(message.folder, message.folderRole)?.id === folder);
    return dragged.messages.filter((message) => !isThere(message));
  }

  /** Makes a folder accept dragged messages. Without an account, `folder` is a standard folder of every account. */
  function messageDropTarget(folder: string, accountId?: string): MessageDropBindings {
    const id = JSON.stringify([accountId ?? null, folder]);
    return {
      'data-drop-active': get().dropTarget === id || undefined,
      onDragOver(event) {
        if (droppable(event, folder, accountId).length === 0) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        if (get().dropTarget !== id) set({ dropTarget: id });
      },
      onDragLeave(event) {
        const inside =
          event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget);
        if (!inside && get().dropTarget === id) set({ dropTarget: undefined });
      },
      onDrop(event) {
        const messages = droppable(event, folder, accountId);
        if (messages.length === 0 || event.dataTransfer.getData(MESSAGES_DRAG_TYPE) !== 'move') return;
        event.preventDefault();
        endMessageDrag();
        void drop(messages, folder, accountId);
      },
    };
  }

  async function drop(
    messages: MessageSummary[],
    folder: string,
    accountId: string | undefined,
  ): Promise<void> {
    const accountIds = [...new Set(messages.map((message) => message.accountId))];
    const known = accountId !== undefined || folder === 'INBOX';
    const everywhere = Object.fromEntries(accountIds.map((id) => [id, folder]));
    try {
      await runBulkAction(
        messages,
        'move',
        known ? everywhere : () => realFolders(accountIds, folder as RealStandardFolderId),
      );
    } catch (failure) {
      workspace.showError(errorMessage(failure));
    }
  }

  async function realFolders(accountIds: readonly string[], id: RealStandardFolderId): Promise<Destinations> {
    const entries = accountIds.map(async (accountId) => {
      const folder = resolveDefaultFolders(await workspace.mail.listFolders(accountId)).get(id);
      if (folder) return [accountId, folder.path];
      const label = DEFAULT_FOLDERS.find((standard) => standard.id === id)?.label ?? id;
      const email = view().accounts.find((account) => account.id === accountId)?.email;
      throw new Error(`Папка «${label}» недоступна${email ? ` в аккаунте ${email}` : ''}.`);
    });
    return Object.fromEntries(await Promise.all(entries));
  }

  return { startMessageDrag, endMessageDrag, messageDropTarget };
}

/** The drag shows a small mark; the image of the whole row would hide the folders. */
function dragImage(count: number): HTMLElement {
  const mark = document.createElement('div');
  mark.className = 'drag-mark';
  mark.textContent = pluralRu(count, 'письмо', 'письма', 'писем');
  document.body.append(mark);
  // The browser copies the mark when the drag begins, so it can go right after.
  setTimeout(() => mark.remove());
  return mark;
}
