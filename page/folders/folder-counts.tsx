/*
 * Shows how many messages a folder holds and how many are unread, as short figures for the eye and
 * as a full sentence for screen readers. Both forms drop unusable counts by the same check, so
 * they always agree on what is known.
 */
import { formatCount } from '../kit/format.ts';
import { onUse } from '../kit/state/on-use.ts';

type Counts = { total?: number | undefined; unread?: number | undefined };

const compact = onUse(() => new Intl.NumberFormat('ru', { notation: 'compact', maximumFractionDigits: 1 }));

/**
 * Zero is a valid count and is kept. Undefined, NaN, fractions and negative numbers such as -1
 * count as unknown.
 */
function folderCountOrNothing(count: number | undefined): number | undefined {
  return Number.isInteger(count) && Number(count) >= 0 ? count : undefined;
}

function formatFolderCount(count: number): string {
  // 9 999 is still written in full, while 12 345 is shortened to thousands with at most one
  // decimal. The text for screen readers keeps the exact number.
  return count >= 10_000 ? compact().format(count) : formatCount(count);
}

/** The counts as text, or undefined if none is known. */
export function folderCountsText(counts: Counts): string | undefined {
  const total = folderCountOrNothing(counts.total);
  const unread = folderCountOrNothing(counts.unread);
  const texts = [
    total !== undefined && `Всего писем ${formatCount(total)}`,
    unread !== undefined && `Непрочитанных ${formatCount(unread)}`,
  ];
  // Unknown counts leave `false` in the list. If both are unknown, the joined text is empty and
  // becomes undefined, and the component draws nothing.
  return texts.filter(Boolean).join(', ') || undefined;
}

export function FolderCounts(counts: Counts) {
  const text = folderCountsText(counts);
  if (!text) return null;
  const total = folderCountOrNothing(counts.total);
  const unread = folderCountOrNothing(counts.unread);
  return (
    <span className="folder-counts">
      <span className="visually-hidden">{text}</span>
      <span aria-hidden="true">
        {total !== undefined && <span className="folder-total">{formatFolderCount(total)}</span>}
        {total !== undefined && unread !== undefined && <i>/</i>}
        {unread !== undefined && <b data-unread={unread > 0 || undefined}>{formatFolderCount(unread)}</b>}
      </span>
    </span>
  );
}
