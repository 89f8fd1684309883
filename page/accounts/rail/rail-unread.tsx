import type { AppearancePreferences } from '../../../shared/appearance/appearance.ts';
import { formatCount } from '../../kit/format.ts';

export type UnreadMode = AppearancePreferences['railUnreadIndicator'];

/** The text of the indicator, or undefined if it is hidden. */
export function railUnreadText(mode: UnreadMode, count: number): string | undefined {
  if (mode === 'off' || count <= 0) return undefined;
  return mode === 'dot' ? 'Есть непрочитанные письма' : `Непрочитанных писем ${formatCount(count)}`;
}

/** Hidden from screen readers, because the entry's description has the same text. */
export function RailUnreadBadge({ mode, count }: { mode: UnreadMode; count: number }) {
  const text = railUnreadText(mode, count);
  if (!text) return null;
  return (
    <span
      className="rail-unread"
      data-mode={mode}
      // Drawn by CSS: as text, the number would become part of the entry's name for voice control.
      data-count={mode === 'count' ? formatCount(count) : undefined}
      data-short={mode === 'count' ? (count > 99 ? '99+' : count) : undefined}
      title={text}
      aria-hidden="true"
    />
  );
}
