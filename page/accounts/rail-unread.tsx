import type { AppearancePreferences } from '../../shared/appearance/appearance.ts';

export type UnreadMode = AppearancePreferences['railUnreadIndicator'];
export type UnreadCounts = Readonly<Record<string, number>>;

const numbers = new Intl.NumberFormat('ru');

export function sumUnreadCounts(accountIds: Iterable<string>, counts: UnreadCounts): number {
  let sum = 0;
  for (const id of accountIds) sum += counts[id] ?? 0;
  return sum;
}

/** What the indicator says in words; undefined where there is none. */
export function railUnreadText(mode: UnreadMode, count: number): string | undefined {
  if (mode === 'off' || count <= 0) return undefined;
  return mode === 'dot' ? 'Есть непрочитанные письма' : `Непрочитанных писем ${numbers.format(count)}`;
}

/** The entry it belongs to says the same to a screen reader. */
export function RailUnreadBadge({ mode, count }: { mode: UnreadMode; count: number }) {
  const text = railUnreadText(mode, count);
  if (!text) return null;
  return (
    <span
      className="rail-unread"
      data-mode={mode}
      data-short={mode === 'count' ? (count > 99 ? '99+' : count) : undefined}
      title={text}
      aria-hidden="true"
    >
      {mode === 'count' && <span>{numbers.format(count)}</span>}
    </span>
  );
}
