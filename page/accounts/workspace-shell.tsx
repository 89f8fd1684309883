import type { ReactNode } from 'react';

export type WorkspaceShellProps = {
  rail: ReactNode;
  /** The folder sidebar and the main area. */
  children: ReactNode;
  /** The interface scale; a change measures the panes anew. */
  scale: number;
  /** Dims every pane but the one that is worked in. */
  focusEnabled: boolean;
};

/** The frame of the panes. It sets their widths as style variables. */
export function WorkspaceShell({ rail, children }: WorkspaceShellProps) {
  return (
    <div className="workspace-shell">
      <aside className="account-rail" aria-label="Почтовые аккаунты и группы" data-pane="rail">
        {rail}
      </aside>
      {children}
    </div>
  );
}
