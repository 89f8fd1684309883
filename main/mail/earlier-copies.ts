import type { FetchedMessage, ImapClient } from './imap/imap-client.ts';

/** How many other messages to expect between the copies of two computers. */
const OTHERS_BETWEEN = 100;
const IDENTITY = {
  flags: true,
  size: true,
  headers: { fields: ['Message-ID', 'Received', 'Date', 'From', 'Subject'], maxLength: 8_000 },
} as const;

/** Returns those letters of the open folder that an earlier attempt has copied, although its answer was lost. */
export async function copiedBefore(
  client: ImapClient,
  uids: readonly number[],
  destination: string,
): Promise<number[]> {
  const folder = client.mailbox?.path ?? '';
  const letters = await client.fetch(uids, IDENTITY);
  const { exists } = await client.openMailbox(destination);
  const first = Math.max(1, exists - uids.length - OTHERS_BETWEEN);
  const newest = exists > 0 ? await client.fetchBySequence(`${first}:*`, { size: true }) : [];
  const rows = await readAlike(client, newest, letters);
  await client.openMailbox(folder);
  const copies = rows.filter(isStaying).map(identityOf);
  return letters.flatMap((letter) => {
    const identity = identityOf(letter);
    const copy = identity === undefined ? -1 : copies.indexOf(identity);
    if (copy === -1) return [];
    copies.splice(copy, 1);
    return [letter.uid];
  });
}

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
  const near = await client.fetch(`${first}:${Math.max(...copies)}`, { size: true });
  const [made, found] = [near.filter(({ uid }) => own.has(uid)), near.filter(({ uid }) => !own.has(uid))];
  const earlier = await readAlike(client, found, made);
  if (earlier.length === 0) return [];
  const rows = [...earlier, ...(await readAlike(client, made, earlier))].filter(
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

/** Reads only those rows that have the size of one of the letters: the headers of a hundred take over 100 KB. */
async function readAlike(
  client: ImapClient,
  rows: readonly FetchedMessage[],
  letters: readonly FetchedMessage[],
): Promise<FetchedMessage[]> {
  const sizes = new Set(letters.map(({ size }) => size));
  const alike = rows.filter(({ size }) => sizes.has(size)).map(({ uid }) => uid);
  return alike.length > 0 ? client.fetch(alike, IDENTITY) : [];
}

/** Messages marked for deletion don't count as copies. */
const isStaying = ({ flags }: FetchedMessage) => !flags?.has('\\Deleted');

/** Undefined for a letter without a Message-ID, which may be another one with the same fields. */
function identityOf({ size, headers }: FetchedMessage): string | undefined {
  const header = headers?.toString('latin1') ?? '';
  return size && /^message-id:\s*\S/im.test(header) ? JSON.stringify([size, header]) : undefined;
}
