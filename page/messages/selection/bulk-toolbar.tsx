/*
 * Shows the actions for the selected messages, as a toolbar or as a context menu. The caller owns
 * the selection and the actions; the only state kept here is where the overflow menu is open.
 * Primary actions become buttons and the others go into that menu. For a selection of one sender's
 * messages, a status of the search takes the place of the checkbox and the count.
 */
import { Ellipsis, LoaderCircle, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '../../kit/controls/icon-button.tsx';
import { ContextMenu, type ContextMenuAnchor, menuBelow } from '../../kit/overlays/context-menu.tsx';
import type { BulkAction } from '../actions/message-actions.ts';
import './bulk-toolbar.css';

type BulkSelectionToolbarProps = {
  count: number;
  /**
   * The number that `count` is measured against for the checkbox; at 0 the checkbox is disabled.
   */
  total: number;
  busy: boolean;
  /** Set while the selection consists of one sender's messages. */
  sender: { address: string; scope: string; pending: boolean; countLabel: string } | undefined;
  actions: readonly BulkAction[];
  onSelectAll: (checked: boolean) => void;
  onClear: () => void;
};

export function BulkSelectionToolbar(props: BulkSelectionToolbarProps) {
  const { count, total, busy, sender, actions, onSelectAll, onClear } = props;
  // Waiting covers both a running action and an unfinished search for a sender's messages. The
  // button that clears the selection is looser: it stays usable during that search, so the user
  // can give it up.
  const isWaiting = busy || sender?.pending === true;
  // Despite its name this is also true while waiting. It means that no action can start now, so
  // the primary buttons are disabled and the overflow menu gets an empty list.
  const isIdle = isWaiting || count === 0;
  const others = actions.filter(({ placement }) => placement !== 'primary');
  return (
    <div
      className="bulk-toolbar"
      data-sender={sender ? true : undefined}
      role="group"
      aria-label="Действия с выбранными письмами"
      aria-busy={isWaiting}
    >
      {sender ? (
        <SenderStatus {...sender} />
      ) : (
        <div className="bulk-count">
          <SelectAllBox
            count={count}
            total={total}
            disabled={isWaiting || total === 0}
            onChange={onSelectAll}
          />
          <span role="status">Выбрано: {count}</span>
        </div>
      )}
      <div className="bulk-actions">
        {actions
          .filter(({ placement }) => placement === 'primary')
          .map(({ id, label, icon: Icon, run, disabled, destructive }) => (
            <IconButton
              key={id}
              label={label}
              className={destructive ? 'danger' : ''}
              disabled={isIdle || disabled === true}
              onClick={run}
            >
              <Icon />
            </IconButton>
          ))}
        <OtherActions actions={isIdle ? [] : others} />
        <IconButton label="Снять выделение" disabled={busy && !sender?.pending} onClick={onClear}>
          <X />
        </IconButton>
      </div>
    </div>
  );
}

/**
 * The count appears only when the search is over, since until then it isn't known. The status role
 * lets a screen reader announce the change.
 */
function SenderStatus({
  address,
  scope,
  pending,
  countLabel,
}: NonNullable<BulkSelectionToolbarProps['sender']>) {
  return (
    <div className="bulk-sender">
      <b className="ellipsis" title={address}>
        {address}
      </b>
      <small className="ellipsis" title={scope}>
        {scope}
      </small>
      <span role="status">
        {pending && <LoaderCircle className="spin" />}
        {pending ? 'Ищем письма отправителя…' : `Выбрано ${countLabel}`}
      </span>
    </div>
  );
}

type SelectAllBoxProps = {
  count: number;
  total: number;
  disabled: boolean;
  onChange: (checked: boolean) => void;
};

function SelectAllBox({ count, total, disabled, onChange }: SelectAllBoxProps) {
  const box = useRef<HTMLInputElement>(null);
  // The mixed state can be set only as a property of the element, not as an attribute, hence the
  // effect. With 2 of 5 selected the box is mixed, with 5 of 5 it is ticked, and with 0 it is
  // neither.
  useEffect(() => {
    if (box.current) box.current.indeterminate = count > 0 && count < total;
  }, [count, total]);
  return (
    <input
      ref={box}
      type="checkbox"
      aria-label="Выбрать все загруженные письма"
      checked={total > 0 && count === total}
      disabled={disabled}
      onChange={(event) => onChange(event.target.checked)}
    />
  );
}

/** The button for actions that don't fit into the toolbar. */
function OtherActions({ actions }: { actions: readonly BulkAction[] }) {
  // The anchor doubles as the open flag: undefined means that the menu is closed.
  const [menu, setMenu] = useState<ContextMenuAnchor>();
  const isEmpty = actions.length === 0;
  // Closes the menu when its actions go away, as when work begins. Merely hiding it would let it
  // reappear once the actions return. The check for `menu` keeps this update during rendering from
  // repeating endlessly.
  if (menu && isEmpty) setMenu(undefined);

  return (
    <>
      <IconButton
        label="Другие действия с письмами"
        aria-haspopup="menu"
        aria-expanded={menu !== undefined}
        disabled={isEmpty}
        onClick={(event) => setMenu(menu ? undefined : menuBelow(event.currentTarget))}
      >
        <Ellipsis />
      </IconButton>
      {menu && (
        <ContextMenu
          {...menu}
          toggleOnOpener
          label="Другие действия с письмами"
          actions={actions.filter(isOffered)}
          onDismiss={() => setMenu(undefined)}
        />
      )}
    </>
  );
}

/** A disabled action is shown only if it explains why it is disabled. */
const isOffered = ({ disabled, detail }: BulkAction) => !disabled || Boolean(detail);

type BulkActionsMenuProps = ContextMenuAnchor & {
  count: number;
  actions: readonly BulkAction[];
  onDismiss: () => void;
};

/**
 * The anchor and `onDismiss` are passed through unchanged. The heading appears only from two
 * messages on, as a single one needs no count.
 */
export function BulkActionsMenu({ count, actions, ...menu }: BulkActionsMenuProps) {
  return (
    <ContextMenu
      {...menu}
      label="Действия с письмами"
      heading={count > 1 ? `Выбрано: ${count}` : undefined}
      actions={actions.filter(isOffered)}
    />
  );
}
