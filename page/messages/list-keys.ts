import type { MessageSummary } from '../../shared/mail/message.ts';
import { FIELDS, isCommand, isIn, take } from '../kit/key-events.ts';
import { messageKey } from '../model/message-keys.ts';
import { isCollecting, isSelecting } from '../model/selection.ts';
import { isInStandardFolder } from '../model/standard-folders.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { rowPositions } from './reading-sequence.ts';
import { focusEdge, focusRow, rowByKey, tabPastRows } from './row-focus.ts';
import { selectedMessages } from './selection-actions.ts';

/** Keys pressed in the list pane. Answers whether the list took the key. */
export function handleListKey(workspace: Workspace, event: KeyboardEvent): boolean {
  if (event.isComposing) return false;
  if (event.altKey || isCommand(event)) return handleSelectionKey(workspace, event);
  if (event.key === 'Tab') tabPastRows(event);
  const start = messageAt(workspace, event.target);
  const edge = { Home: 'first', End: 'last' }[event.key] as 'first' | 'last' | undefined;
  if (edge && start && !event.shiftKey) return take(event, () => focusEdge(edge));
  const row = rowByKey(event);
  if (!row) return handleSelectionKey(workspace, event);
  return take(event, () => {
    focusRow(row);
    const end = messageAt(workspace, row);
    if (event.shiftKey && start && end) workspace.selection.selectOnTo(start, end);
  });
}

/** The listed message whose row holds this element. */
function messageAt({ view }: Workspace, element: EventTarget | null): MessageSummary | undefined {
  const row = element instanceof Element ? element.closest<HTMLElement>('[data-message]') : null;
  const { messages } = view();
  return messages[rowPositions(messages).get(row?.dataset.message ?? '') ?? -1];
}

/** The message of the focused row. A letter that reading took out of a list of unread ones goes before the next. */
function meantBy(workspace: Workspace, { target }: KeyboardEvent): MessageSummary[] {
  const { openMessage } = workspace.get();
  const isBesideOpen =
    openMessage && target instanceof HTMLElement && target.dataset.insteadOf === messageKey(openMessage);
  const message = isBesideOpen ? openMessage : messageAt(workspace, target);
  return message ? [message] : [];
}

function handleSelectionKey(workspace: Workspace, event: KeyboardEvent): boolean {
  const { selection, busy } = workspace.get();
  const { modalOpen, listInteractive, messages, signature } = workspace.view();
  if (modalOpen || !listInteractive || isCollecting(selection)) return false;
  if (event.altKey || isIn(event, FIELDS)) return false;
  const isDelete = event.key === 'Delete' && !isCommand(event) && !event.shiftKey && !event.repeat;
  const selecting = isSelecting(selection, signature);
  if (busy) return take(event, isDelete && !selecting && (() => repeatWhenIdle(workspace, event)));
  const action = () => {
    // On a Russian layout the key that carries A types another letter.
    if (event.code === 'KeyA' && isCommand(event) && !event.shiftKey && messages.length > 0) {
      return () => workspace.selection.selectAll(true);
    }
    if (event.key === 'Escape' && selecting) return workspace.selection.clearSelection;
    if (!isDelete) return undefined;
    const chosen = selecting ? selectedMessages(workspace) : meantBy(workspace, event);
    const movable = chosen.filter((message) => !isInStandardFolder(message, 'Trash'));
    return movable.length > 0 ? () => workspace.messages.runBulkAction(movable, 'trash') : undefined;
  };
  return take(event, action());
}

/**
 * Who deletes letter after letter is faster than the program. The key then waits for the next row to have the focus.
 * Pressed again while a whole selection is on its way, it only shows impatience.
 */
function repeatWhenIdle({ get, subscribe }: Workspace, { key }: KeyboardEvent): void {
  const unsubscribe = subscribe(() => {
    if (get().busy) return;
    unsubscribe();
    requestAnimationFrame(() => {
      // Whoever has turned to something else by then doesn't mean that.
      const { activeElement } = document;
      if (!activeElement?.closest('[data-message]')) return;
      activeElement.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    });
  });
}
