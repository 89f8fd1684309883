export type UnreadCounts = Readonly<Record<string, number>>;

export function sumUnreadCounts(accountIds: Iterable<string>, counts: UnreadCounts): number {
  let sum = 0;
  for (const id of accountIds) sum += counts[id] ?? 0;
  return sum;
}

/** Drops counts that are unknown. */
export function sanitizeUnreadCounts(counts: Record<string, unknown>): Record<string, number> {
  return Object.fromEntries(
    Object.entries(counts).filter(
      (entry): entry is [string, number] => Number.isSafeInteger(entry[1]) && Number(entry[1]) >= 0,
    ),
  );
}
