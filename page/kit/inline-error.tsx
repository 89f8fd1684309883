import { type ReactNode, useEffect, useRef } from 'react';

/** The failure of an operation, inside a dialog, a pane or a panel. */
export function InlineError({ children }: { children: ReactNode }) {
  const line = useRef<HTMLDivElement>(null);
  // In a long dialog it may appear below what is in sight.
  useEffect(() => {
    line.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <div ref={line} className="inline-error" role="alert">
      {children}
    </div>
  );
}
