/** Account id to the number of unread messages in its inbox. */
export type UnreadCounts = Readonly<Record<string, number>>;

export function sumUnreadCounts(accountIds: Iterable<string>, counts: UnreadCounts): number {
  let sum = 0;
  for (const id of accountIds) sum += counts[id] ?? 0;
  return sum;
}

/** Only the counts that are known. */
export function sanitizeUnreadCounts(counts: Record<string, unknown>): Record<string, number> {
  return Object.fromEntries(
    Object.entries(counts).filter(
      (entry): entry is [string, number] => Number.isSafeInteger(entry[1]) && Number(entry[1]) >= 0,
    ),
  );
}
