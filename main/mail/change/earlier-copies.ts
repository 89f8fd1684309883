import type { CopiedUids, FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { assertMailboxEpoch } from '../imap/imap-values.ts';

/** How many other messages to expect between the copies of two computers. */
const OTHERS_BETWEEN = 100;
const IDENTITY = {
  flags: true,
  size: true,
  headers: { fields: ['Message-ID', 'Received', 'Date', 'From', 'Subject'], maxLength: 8_000 },
} as const;

/**
 * Groups the letters, so that identical ones can be moved together, in the order of the first. Later on, the one that was
 * moved would look like a copy of the other.
 */
export async function identicalTogether(
  client: ImapClient,
  letters: readonly FetchedMessage[],
): Promise<FetchedMessage[][]> {
  const sizes = Map.groupBy(letters, ({ size }) => size);
  const alike = [...sizes.values()].filter(({ length }) => length > 1).flat();
  const read = await readAlike(client, alike, alike);
  const identities = new Map(read.map((letter) => [letter.uid, identityOf(letter)]));
  return [...Map.groupBy(letters, ({ uid }) => identities.get(uid) ?? uid).values()];
}

/** Returns the places of those letters of the open folder that the destination already has among its newest. */
export async function copiedBefore(
  client: ImapClient,
  letters: readonly FetchedMessage[],
  destination: string,
): Promise<CopiedUids> {
  const { path = '', uidValidity } = client.mailbox ?? {};
  const target = await client.openMailbox(destination, { readOnly: true });
  const first = Math.max(1, target.exists - letters.length - OTHERS_BETWEEN);
  const newest = target.exists > 0 ? await client.fetchBySequence(`${first}:*`, { size: true }) : [];
  const copies = (await readAlike(client, newest, letters)).filter(isStaying);
  await client.openMailbox(path);
  assertMailboxEpoch(client, uidValidity);
  const copiesOf = Map.groupBy(copies, identityOf);
  const uids = new Map<number, number>();
  for (const letter of await readAlike(client, letters, copies)) {
    const identity = identityOf(letter);
    const copy = identity !== undefined && copiesOf.get(identity)?.shift();
    if (copy) uids.set(letter.uid, copy.uid);
  }
  return { uidValidity: target.uidValidity, uids };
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
