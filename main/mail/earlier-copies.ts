import type { FetchedMessage, ImapClient } from './imap/imap-client.ts';

/** How many other messages to expect between the copies of two computers. */
const OTHERS_BETWEEN = 100;
const IDENTITY = {
  flags: true,
  size: true,
  headers: { fields: ['Message-ID', 'Received', 'Date', 'From', 'Subject'], maxLength: 8_000 },
} as const;

/**
 * Removes duplicates that some servers create when two computers move the same messages at once. Both computers keep
 * the earlier copy. Returns the removed copies, all made by this computer.
 */
export async function removeSecondCopies(
  client: ImapClient,
  folder: string,
  copies: readonly number[],
): Promise<readonly number[]> {
  if (copies.length === 0) return [];
  await client.openMailbox(folder);
  const first = Math.max(1, Math.min(...copies) - copies.length - OTHERS_BETWEEN);
  const own = new Set(copies);
  const rows = (await client.fetch(`${first}:${Math.max(...copies)}`, IDENTITY)).filter(
    // A copy inherits this mark if the other computer was just deleting the original.
    (row) => own.has(row.uid) || isStaying(row),
  );
  const others = new Set<string>();
  const second: number[] = [];
  for (const row of rows.sort((a, b) => a.uid - b.uid)) {
    const { uid } = row;
    const identity = identityOf(row);
    if (identity === undefined) continue;
    if (!own.has(uid)) others.add(identity);
    else if (others.delete(identity)) second.push(uid);
  }
  if (second.length > 0) await client.remove(second);
  return second;
}

/** Messages marked for deletion don't count as copies. */
const isStaying = ({ flags }: FetchedMessage) => !flags?.has('\\Deleted');

/** Undefined for a letter without a Message-ID, which may be another one with the same fields. */
function identityOf({ size, headers }: FetchedMessage): string | undefined {
  const header = headers?.toString('latin1') ?? '';
  return size && /^message-id:\s*\S/im.test(header) ? JSON.stringify([size, header]) : undefined;
}
