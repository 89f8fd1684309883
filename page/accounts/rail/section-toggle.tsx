import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';

type Props = {
  name: string;
  open: boolean;
  /** The open account or group lies inside, even while that can't be seen. */
  holdsOpenScope: boolean;
  onToggle: () => void;
  badge: ReactNode;
  children: ReactNode;
};

/** The heading of a part of the rail that can be collapsed. */
export function SectionToggle({ name, open, holdsOpenScope, onToggle, badge, children }: Props) {
  return (
    <button
      type="button"
      className="rail-entry quiet section-toggle"
      title={name}
      aria-label={name}
      aria-expanded={open}
      data-holds-open={(!open && holdsOpenScope) || undefined}
      onClick={onToggle}
    >
      <ChevronRight className="branch-chevron" />
      <span className="ellipsis">{children}</span>
      {badge}
    </button>
  );
}
