import { type ReactNode, useEffect, useRef } from 'react';

export function InlineError({ children }: { children: ReactNode }) {
  const line = useRef<HTMLDivElement>(null);
  // In a long dialog the error may appear out of sight.
  useEffect(() => {
    line.current?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <div ref={line} className="inline-error" role="alert">
      {children}
    </div>
  );
}
