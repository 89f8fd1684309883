import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';

type Props = {
  name: string;
  open: boolean;
  /** Whether the open account or group is inside, even while the section is collapsed. */
  holdsOpenScope: boolean;
  onToggle: () => void;
  badge: ReactNode;
  children: ReactNode;
};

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
