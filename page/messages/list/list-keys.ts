/*
 * Turns keys pressed in the list pane into movement between rows, selection and deletion.
 * handleListKey takes movement without modifiers first and leaves the rest to handleSelectionKey,
 * which acts only when the feed is usable, no modal is open and no messages are busy. The returned
 * boolean lets the caller stop the event.
 */
import { isCommand, isIn, isLetter, KEY_OWNERS, take } from '../../kit/hands/key-events.ts';
import { areMessagesBusy, isSelecting } from '../../model/selection.ts';
import type { Workspace } from '../../workspace/workspace.ts';
import { placeTest } from '../actions/message-place.ts';
import { selectedMessages } from '../selection/selection-actions.ts';
import { focusEdge, focusRow, rowByKey, tabPastRows } from './row-focus.ts';

/** Handles a key pressed in the list pane, and returns whether the list used it. */
export function handleListKey(workspace: Workspace, event: KeyboardEvent): boolean {
  // During composition the keys belong to the input method, even Escape.
  if (event.isComposing) return false;
  if (event.altKey || isCommand(event)) return handleSelectionKey(workspace, event);
  // Stands before the Shift check so that Shift+Tab gets here too. There is no return: the event
  // goes on through the checks below.
  if (event.key === 'Tab') tabPastRows(event);
  if (event.shiftKey) return handleSelectionKey(workspace, event);
  const edge = { Home: 'first', End: 'last' }[event.key] as 'first' | 'last' | undefined;
  if (edge && isInRow(event)) return take(event, () => focusEdge(edge));
  const row = rowByKey(event);
  return row ? take(event, () => focusRow(row)) : handleSelectionKey(workspace, event);
}

/**
 * Outside a row, for example in the search field, Home and End keep their usual meaning.
 */
const isInRow = ({ target }: Event) => target instanceof Element && target.closest('[data-message]') !== null;

function handleSelectionKey(workspace: Workspace, event: KeyboardEvent): boolean {
  const { selection } = workspace.get();
  const { modalOpen, feedEnabled, messages, signature } = workspace.view();
  if (modalOpen || !feedEnabled || areMessagesBusy(workspace.get())) return false;
  if (event.altKey || isIn(event, KEY_OWNERS)) return false;
  if (isCommand(event)) {
    const all = isLetter(event, 'a') && !event.shiftKey && messages.length > 0;
    return take(event, all && (() => workspace.selection.selectAll(true)));
  }
  if (event.key === 'Escape') {
    return take(event, isSelecting(selection, signature) && workspace.selection.clearSelection);
  }
  // A held Delete key sends repeats, which would go on to delete whatever is selected next.
  if (event.key !== 'Delete' || event.shiftKey || event.repeat) return false;
  const liesIn = placeTest(workspace.get(), workspace.view());
  // With three letters selected and one of them in Trash, two are moved. If all are there, no
  // action is passed.
  const movable = selectedMessages(workspace).filter((message) => !liesIn(message, 'Trash'));
  return take(event, movable.length > 0 && (() => workspace.messages.runBulkAction(movable, 'trash')));
}
