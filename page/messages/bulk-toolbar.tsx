import { X } from 'lucide-react';
import { ContextMenu, type ContextMenuAnchor } from '../kit/context-menu.tsx';
import { IconButton } from '../kit/icon-button.tsx';
import type { BulkAction } from './message-actions.ts';

export type BulkSelectionToolbarProps = {
  count: number;
  total: number;
  busy: boolean;
  /** While every message of one sender is selected. */
  sender: { address: string; scope: string; pending: boolean; countLabel: string } | undefined;
  actions: readonly BulkAction[];
  onSelectAll: (checked: boolean) => void;
  onClear: () => void;
};

export function BulkSelectionToolbar({ count, busy, actions, onClear }: BulkSelectionToolbarProps) {
  return (
    <div className="bulk-toolbar" role="group" aria-label="Действия с выбранными письмами" aria-busy={busy}>
      <span role="status">Выбрано: {count}</span>
      {actions
        .filter(({ placement }) => placement === 'primary')
        .map(({ id, label, icon: Icon, run, disabled }) => (
          <IconButton key={id} label={label} disabled={busy || disabled || count === 0} onClick={run}>
            <Icon />
          </IconButton>
        ))}
      <IconButton label="Снять выделение" onClick={onClear}>
        <X />
      </IconButton>
    </div>
  );
}

type BulkActionsMenuProps = ContextMenuAnchor & {
  count: number;
  actions: readonly BulkAction[];
  onDismiss: () => void;
};

export function BulkActionsMenu({ count, actions, ...menu }: BulkActionsMenuProps) {
  return (
    <ContextMenu
      {...menu}
      label="Действия с письмами"
      heading={count > 1 ? `Выбрано: ${count}` : undefined}
      actions={actions.filter(({ disabled, detail }) => !disabled || detail)}
    />
  );
}
