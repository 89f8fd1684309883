import type { ReactNode } from 'react';

/** The failure of an operation, inside a dialog, a pane or a panel. */
export function InlineError({ children }: { children: ReactNode }) {
  return (
    <div className="inline-error" role="alert">
      {children}
    </div>
  );
}
