/*
 * Turns key presses in the list pane into focus moves, selection changes and moves to the trash.
 * Movement is tried first, and a key that moves nothing goes on to handleSelectionKey. Rows are
 * matched to messages through their data-message attribute, so both steps work on the list that
 * the view holds at that moment.
 */
import type { MessageSummary } from '../../shared/mail/message.ts';
import { isCommand, isIn, isLetter, KEY_OWNERS, take } from '../kit/key-events.ts';
import { areMessagesBusy, isSelecting } from '../model/selection.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { placeTest } from './message-place.ts';
import { rowPositions } from './reading-sequence.ts';
import { focusEdge, focusRow, rowByKey, tabPastRows } from './row-focus.ts';
import { selectedMessages } from './selection-actions.ts';

/** Keys pressed in the list pane. Answers whether the list took the key. */
export function handleListKey(workspace: Workspace, event: KeyboardEvent): boolean {
  // While an input method is composing text, the keys belong to it.
  if (event.isComposing) return false;
  // Key combinations skip the movement keys, so Alt+Home doesn't move the focus.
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
    // Shift needs both ends: the row where the key was pressed and the one that has just got the
    // focus.
    if (event.shiftKey && start && end) workspace.selection.selectOnTo(start, end);
  });
}

/** The listed message whose row holds this element. */
function messageAt({ view }: Workspace, element: EventTarget | null): MessageSummary | undefined {
  const row = element instanceof Element ? element.closest<HTMLElement>('[data-message]') : null;
  const { messages } = view();
  // A key that isn't found becomes -1, and messages[-1] is undefined, so a press outside the rows
  // isn't taken for one on the first message.
  return messages[rowPositions(messages).get(row?.dataset.message ?? '') ?? -1];
}

function handleSelectionKey(workspace: Workspace, event: KeyboardEvent): boolean {
  const { selection } = workspace.get();
  const { modalOpen, listInteractive, messages, signature } = workspace.view();
  if (modalOpen || !listInteractive || areMessagesBusy(workspace.get())) return false;
  if (event.altKey || isIn(event, KEY_OWNERS)) return false;
  if (isCommand(event)) {
    const all = isLetter(event, 'a') && !event.shiftKey && messages.length > 0;
    return take(event, all && (() => workspace.selection.selectAll(true)));
  }
  if (event.key === 'Escape') {
    return take(event, isSelecting(selection, signature) && workspace.selection.clearSelection);
  }
  // A held Delete key sends repeats, and without this check each of them could start another bulk
  // action.
  if (event.key !== 'Delete' || event.shiftKey || event.repeat) return false;
  const liesIn = placeTest(workspace.get(), workspace.view());
  // Messages that are in the trash already are left out: of five selected with two there, three
  // are moved. If all are there, no action starts.
  const movable = selectedMessages(workspace).filter((message) => !liesIn(message, 'Trash'));
  return take(event, movable.length > 0 && (() => workspace.messages.runBulkAction(movable, 'trash')));
}
