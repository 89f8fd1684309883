import type { BatchInput, Copying } from '../access/mail-access.ts';
import type { CopiedUids, FetchedMessage, ImapClient } from '../imap/imap-client.ts';
import { assertMailboxEpoch } from '../imap/imap-values.ts';

/** How many other messages to expect between the copies of two computers. */
const OTHERS_BETWEEN = 100;
const IDENTITY = {
  flags: true,
  size: true,
  headers: { fields: ['Message-ID', 'Received', 'Date', 'From', 'Subject'], maxLength: 8_000 },
} as const;

/** Returns the places of the copies that an interrupted attempt has made of letters of the open folder. */
export async function copiedBefore(
  client: ImapClient,
  letters: readonly FetchedMessage[],
  destination: string,
  { last, ...next }: Copying,
): Promise<CopiedUids> {
  const { path = '', uidValidity } = client.mailbox ?? {};
  const target = await client.openMailbox(destination, { readOnly: true });
  // After a new numbering, any letter may be a copy.
  const first = target.uidValidity === next.uidValidity ? next.uid : 1;
  const newest = target.exists > 0 ? await client.fetch(`${first}:*`, { size: true }) : [];
  const copies = (await readAlike(client, newest, letters)).filter(isStaying);
  await client.openMailbox(path);
  assertMailboxEpoch(client, uidValidity);
  const copiesOf = Map.groupBy(copies, identityOf);
  const uids = new Map<number, number>();
  const portion = letters.filter(({ uid }) => uid <= last);
  for (const letter of await readAlike(client, portion, copies)) {
    const identity = identityOf(letter);
    const copy = identity !== undefined && copiesOf.get(identity)?.shift();
    if (copy) uids.set(letter.uid, copy.uid);
  }
  return { uidValidity: target.uidValidity, uids };
}

/** Removes copies of letters that an interrupted attempt or another computer has moved there too. Returns the others. */
export async function withoutSecondCopies(
  client: ImapClient,
  destination: string,
  { uidValidity, uids }: CopiedUids,
  { copying, othersDoIt }: Pick<BatchInput, 'copying' | 'othersDoIt'>,
): Promise<CopiedUids> {
  // Another computer may be moving any of the letters now. The copies of an interrupted attempt, of letters up to
  // `copying.last`, may have been made only after this one has looked for them.
  const last = othersDoIt ? Infinity : (copying?.last ?? 0);
  const mayBeDouble = [...uids].flatMap(([source, copy]) => (source <= last ? [copy] : []));
  try {
    const second = await removeSecondCopies(client, destination, mayBeDouble, copying?.uid);
    return { uidValidity, uids: new Map([...uids].filter(([, copy]) => !second.includes(copy))) };
  } catch {
    // The move itself has succeeded.
    return { uidValidity, uids };
  }
}

/**
 * Removes duplicates that some servers create when two computers move the same messages at once, or when one does so
 * twice. The earlier copy stays, if its UID is at least `from`. Returns the removed copies, all made by this computer.
 */
async function removeSecondCopies(
  client: ImapClient,
  folder: string,
  copies: readonly number[],
  from = Math.min(...copies) - copies.length - OTHERS_BETWEEN,
): Promise<readonly number[]> {
  if (copies.length === 0) return [];
  await client.openMailbox(folder);
  const own = new Set(copies);
  const near = await client.fetch(`${Math.max(1, from)}:${Math.max(...copies)}`, { size: true });
  const [made, found] = [near.filter(({ uid }) => own.has(uid)), near.filter(({ uid }) => !own.has(uid))];
  const earlier = await readAlike(client, found, made);
  if (earlier.length === 0) return [];
  const rows = [...earlier, ...(await readAlike(client, made, earlier))].filter(
    // An own copy counts even if it is marked as deleted. It inherits that if the other computer was deleting the original.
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

/** Equal for all copies of a letter. Undefined if it has no Message-ID and no server has received it: others may look alike. */
function identityOf({ size, headers }: FetchedMessage): string | undefined {
  const header = headers?.toString('latin1') ?? '';
  return size && /^(?:message-id|received):\s*\S/im.test(header) ? JSON.stringify([size, header]) : undefined;
}
