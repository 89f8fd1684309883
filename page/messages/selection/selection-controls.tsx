import { ListChecks } from 'lucide-react';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { pluralRu } from '../../kit/format.ts';
import { isSelecting } from '../../model/selection.ts';
import { useWorkspace } from '../../workspace/workspace.ts';
import { bulkActionsFor } from '../actions/bulk-actions.ts';
import { BulkActionsMenu, BulkSelectionToolbar } from './bulk-toolbar.tsx';
import { selectedMessages } from './selection-actions.ts';

export function SelectionToggle() {
  const { workspace, state, view } = useWorkspace();
  if (!view.feedEnabled) return null;
  const selecting = isSelecting(state.selection, view.signature);
  return (
    <IconButton
      label={selecting ? 'Завершить выбор писем' : 'Выбрать письма'}
      className="small selection-toggle"
      pressed={selecting}
      disabled={state.busy}
      onClick={workspace.selection.toggleSelectionMode}
    >
      <ListChecks />
    </IconButton>
  );
}

export function SelectionToolbar() {
  const { workspace, state, view } = useWorkspace();
  const { selection, busy } = state;
  if (!selection || !isSelecting(state.selection, view.signature)) return null;
  const selected = selectedMessages(workspace);
  const { sender } = selection;
  return (
    <BulkSelectionToolbar
      count={selected.length}
      total={view.messages.length}
      busy={busy}
      sender={
        sender && {
          address: sender.address,
          scope: sender.scope,
          pending: sender.messages === undefined,
          countLabel: pluralRu(selected.length, 'письмо', 'письма', 'писем'),
        }
      }
      actions={bulkActionsFor(workspace, selected)}
      onSelectAll={workspace.selection.selectAll}
      onClear={workspace.selection.clearSelection}
    />
  );
}

/** The menu of a row. Its actions apply to the whole selection. */
export function RowMenu() {
  const { workspace, state, view } = useWorkspace();
  const { rowMenu } = state;
  if (!rowMenu || rowMenu.view !== view.signature || view.modalOpen) return null;
  const selected = selectedMessages(workspace);
  return (
    <BulkActionsMenu
      x={rowMenu.x}
      y={rowMenu.y}
      opener={rowMenu.opener}
      count={selected.length}
      actions={bulkActionsFor(workspace, selected)}
      onDismiss={workspace.selection.closeRowMenu}
    />
  );
}
