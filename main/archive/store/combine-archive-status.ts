/*
 * Merges several statuses into one. A flag is set if it is set in any status, the least free space
 * and the largest required minimum win, and the account lists are joined in order.
 */
import type { MailArchiveStatus } from '../../../shared/archive/operations.ts';

/** Combines the statuses of all downloaders into one for the settings. */
export function combineArchiveStatus(
  statuses: readonly [MailArchiveStatus, ...MailArchiveStatus[]],
): MailArchiveStatus {
  const [first, ...others] = statuses;
  if (others.length === 0) return first;
  const isAny = (flag: 'enabled' | 'running' | 'paused' | 'diskLow') =>
    statuses.some((status) => status[flag]);
  // The total is known only if every part is: 100, null and 50 leave two of three values, so the
  // result is null and not 150.
  const totals = statuses.map(({ totalBytes }) => totalBytes).filter(isFiniteNumber);
  // Unknown values are skipped here: 5, null and 3 give 3.
  const free = statuses.map(({ freeBytes }) => freeBytes).filter(isFiniteNumber);
  return {
    enabled: isAny('enabled'),
    running: isAny('running'),
    paused: isAny('paused'),
    diskLow: isAny('diskLow'),
    totalBytes: totals.length === statuses.length ? totals.reduce((sum, bytes) => sum + bytes, 0) : null,
    freeBytes: free.length > 0 ? Math.min(...free) : null,
    minFreeBytes: Math.max(...statuses.map(({ minFreeBytes }) => minFreeBytes)),
    accounts: statuses.flatMap(({ accounts }) => accounts),
  };
}

function isFiniteNumber(value: number | null): value is number {
  return Number.isFinite(value);
}
