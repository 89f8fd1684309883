import type { AppearancePreferences } from '../../../shared/appearance/appearance.ts';
import { formatCount } from '../../kit/format.ts';

export type UnreadMode = AppearancePreferences['railUnreadIndicator'];

/** What the indicator says in words; undefined where there is none. */
export function railUnreadText(mode: UnreadMode, count: number): string | undefined {
  if (mode === 'off' || count <= 0) return undefined;
  return mode === 'dot' ? 'Есть непрочитанные письма' : `Непрочитанных писем ${formatCount(count)}`;
}

/** The entry it belongs to says the same to a screen reader. */
export function RailUnreadBadge({ mode, count }: { mode: UnreadMode; count: number }) {
  const text = railUnreadText(mode, count);
  if (!text) return null;
  return (
    <span
      className="rail-unread"
      data-mode={mode}
      // Drawn by the styles: as text they would belong to the name that a speaking user calls the entry by.
      data-count={mode === 'count' ? formatCount(count) : undefined}
      data-short={mode === 'count' ? (count > 99 ? '99+' : count) : undefined}
      title={text}
      aria-hidden="true"
    />
  );
}
