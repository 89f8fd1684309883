import { type ReactNode, type SyntheticEvent, useState } from 'react';
import { PaneResizeHandle } from '../workspace/pane-resize-handle.tsx';
import { PaneResizingContext, usePaneResizing } from '../workspace/pane-resizing.ts';
import './workspace.css';

type Props = {
  rail: ReactNode;
  /** The folder sidebar and the main area. */
  children: ReactNode;
  /** Dims all panes except the active one. */
  focusEnabled: boolean;
};

const RAIL_ID = 'account-rail';

/** Lays out the panes and sets their widths as style variables. */
export function WorkspaceShell({ rail, children, focusEnabled }: Props) {
  const resizing = usePaneResizing();
  const [activePane, setActivePane] = useState('messages');

  function activate({ target }: SyntheticEvent) {
    const pane = target instanceof Element && target.closest<HTMLElement>('[data-pane]')?.dataset.pane;
    if (pane) setActivePane(pane);
  }

  const { shown } = resizing;
  return (
    <PaneResizingContext value={resizing}>
      <div
        className="workspace-shell"
        data-resizing={resizing.draggedPane !== undefined || undefined}
        data-active-pane={focusEnabled ? activePane : undefined}
        style={{
          '--account-rail-width': `${shown.rail.width}px`,
          '--folder-sidebar-width': `${shown.folders.width}px`,
          // A widened window shows the list for a moment with this width. At 0 px the list would scroll to its start.
          '--message-list-width': shown.messages.visible ? `${shown.messages.width}px` : undefined,
        }}
        onFocusCapture={activate}
        onPointerDownCapture={activate}
      >
        <aside id={RAIL_ID} className="account-rail" aria-label="Почтовые аккаунты и группы" data-pane="rail">
          {rail}
          <PaneResizeHandle pane="rail" controls={RAIL_ID} />
        </aside>
        {children}
      </div>
    </PaneResizingContext>
  );
}
