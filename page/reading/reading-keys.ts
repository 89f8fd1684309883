import { isCommand, isIn, KEY_OWNERS, take } from '../kit/hands/key-events.ts';
import { readingPosition } from '../messages/reading/reading-sequence.ts';
import { selectedMessages } from '../messages/selection/selection-actions.ts';
import { areMessagesBusy } from '../model/selection.ts';
import type { Workspace } from '../workspace/workspace.ts';

/** Elements where the arrow keys already have a meaning. */
const ARROW_USERS =
  'audio, video, [role=combobox], [role=slider], [role=spinbutton], [role=separator], [role=listbox], ' +
  '[role=tablist], [role=radiogroup]';

/** Handles the keys for open or selected messages, wherever the focus is, before the window's shortcuts. */
export function handleReadingKey(workspace: Workspace, event: KeyboardEvent): boolean {
  if (workspace.view().modalOpen || event.altKey || isIn(event, KEY_OWNERS)) return false;
  if (event.key === 'Escape') {
    const { selection } = workspace.get();
    return take(event, selection?.sender && workspace.selection.clearSelection);
  }
  if (event.repeat || isCommand(event)) return false;
  return take(event, event.key === '=' ? senderSelection(workspace) : stepInGroup(workspace, event));
}

/** Returns the action that selects all messages from the sender of the only selected message or the open one. */
function senderSelection(workspace: Workspace): (() => void) | undefined {
  const { openMessage } = workspace.get();
  const { feedEnabled, accountsInView } = workspace.view();
  if (!feedEnabled || areMessagesBusy(workspace.get())) return undefined;
  const selected = selectedMessages(workspace);
  const message = selected.length === 1 ? selected[0] : openMessage;
  if (!message?.from.address || !accountsInView.some(({ id }) => id === message.accountId)) return undefined;
  return () => void workspace.selection.selectAllFromSender(message, message.from.address);
}

function stepInGroup(workspace: Workspace, event: KeyboardEvent): (() => void) | undefined {
  const state = workspace.get();
  if (event.shiftKey || state.rowMenu || state.foldersPaneOpen || isIn(event, ARROW_USERS)) return undefined;
  if (getSelection()?.isCollapsed === false) return undefined;
  const { group, previous, next, canFetchNext } = readingPosition(state, workspace.view());
  if (group === undefined) return undefined;
  if (event.key === 'ArrowLeft') return previous && workspace.messages.openPrevious;
  return event.key === 'ArrowRight' && (next || canFetchNext) ? workspace.messages.openNext : undefined;
}
