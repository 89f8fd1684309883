import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

/** Stands where a list has nothing, with the way to fill it, if there is one. */
export function EmptyState({ icon: Icon, children }: { icon: LucideIcon; children: ReactNode }) {
  return (
    <div className="empty-state">
      <Icon aria-hidden="true" />
      {children}
    </div>
  );
}
