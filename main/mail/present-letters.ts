import type { FetchedMessage, ImapClient } from './imap/imap-client.ts';
import { type KnownLetters, requireKnownLetter } from './known-letter.ts';
import type { ArchiveMailboxWindow } from './mail-provider.ts';
import { serializeMessage } from './message-summary.ts';

/** The most UIDs that the sync service lists in one request. */
const MAX_RANGE = 48;

const LETTER_ITEMS = {
  internalDate: true,
  headers: [{ fields: ['message-id', 'date'], maxLength: 4 * 1024 }],
} as const;

/** The messages that still exist in the open folder. Fails if one of the UIDs now belongs to another letter. */
export async function presentLetters(
  client: ImapClient,
  uids: readonly number[],
  { letters, labels = false }: { letters?: KnownLetters | undefined; labels?: boolean } = {},
): Promise<FetchedMessage[]> {
  if (uids.length === 0) return [];
  const rows = await client.fetch(uids, { uid: true, labels, ...(letters?.size && LETTER_ITEMS) });
  requireKnownRows(rows, letters);
  return rows;
}

export function requireKnownRows(rows: readonly FetchedMessage[], letters?: KnownLetters): void {
  for (const row of rows) {
    const known = letters?.get(row.uid);
    // If the server can't read the letter, there is nothing to compare.
    if (known && row.headers) requireKnownLetter(known, serializeMessage({ id: '' }, '', row, ''));
  }
}

/** Compares letters that are about to be found by their UIDs alone. */
export async function requireKnownInWindow(
  { list, headUid }: Pick<ArchiveMailboxWindow, 'list' | 'headUid'>,
  letters: KnownLetters,
): Promise<void> {
  for (const [first, last] of rangesOf(letters.keys(), headUid)) {
    for (const row of await list(first, last)) requireKnownLetter(letters.get(row.uid), row);
  }
}

/** Returns the fewest ranges that include all these UIDs. */
function rangesOf(uids: Iterable<number>, headUid: number): [first: number, last: number][] {
  const ranges: [number, number][] = [];
  for (const uid of [...uids].filter((uid) => uid <= headUid).sort((one, other) => one - other)) {
    const range = ranges.at(-1);
    if (range && uid < range[0] + MAX_RANGE) range[1] = uid;
    else ranges.push([uid, uid]);
  }
  return ranges;
}
