import type { CopiedUids, FetchedMessage, ImapClient } from './imap/imap-client.ts';
import { isServerRefusal } from './imap/imap-failure.ts';

/** How many newer messages to expect above the copies since the first attempt. */
const LATER_ARRIVALS = 500;
/** How many other messages to expect between the copies of two computers. */
const OTHERS_BETWEEN = 100;
const IDENTITY = {
  flags: true,
  internalDate: true,
  size: true,
  headers: [
    { fields: ['Message-ID'], maxLength: 1_000 },
    { fields: ['Received', 'Date', 'From', 'Subject'], maxLength: 8_000 },
  ],
} as const;
const TEXT = { bodyParts: [{ key: 'TEXT', maxLength: 4_000 }] } as const;

/** The newest messages of a folder, by the properties that survive a copy on the server. */
type LatestMessages = { uidValidity: string; byIdentity: Map<string, number[]> };

/**
 * Reads the newest messages of a folder, where copies of `count` messages would be if the answer to an earlier copy
 * was lost. Undefined if the folder doesn't exist.
 */
export async function latestMessages(
  client: ImapClient,
  folder: string,
  count: number,
): Promise<LatestMessages | undefined> {
  try {
    const { exists, uidValidity } = await client.openMailbox(folder, { readOnly: true });
    const first = Math.max(1, exists - count - LATER_ARRIVALS + 1);
    const rows = exists > 0 ? await client.fetchBySequence(`${first}:*`, IDENTITY) : [];
    const byIdentity = new Map<string, number[]>();
    for (const [uid, identity] of await identitiesOf(client, rows.filter(isStaying))) {
      byIdentity.set(identity, [...(byIdentity.get(identity) ?? []), uid]);
    }
    return { uidValidity, byIdentity };
  } catch (error) {
    if (isServerRefusal(error)) return undefined;
    throw error;
  }
}

/** Finds messages of the open folder that were already copied. Each copy counts for one message only. */
export async function earlierCopies(
  client: ImapClient,
  uids: readonly number[],
  { uidValidity, byIdentity }: LatestMessages,
): Promise<CopiedUids> {
  const copies = new Map<number, number>();
  if (byIdentity.size === 0) return { uidValidity, uids: copies };
  for (const [uid, identity] of await identitiesOf(client, await client.fetch(uids, IDENTITY))) {
    const copy = byIdentity.get(identity)?.pop();
    if (copy !== undefined) copies.set(uid, copy);
  }
  return { uidValidity, uids: copies };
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
  const rows = (await client.fetch(`${first}:${Math.max(...copies)}`, IDENTITY)).filter(
    // A copy inherits this mark if the other computer was just deleting the original.
    (row) => own.has(row.uid) || isStaying(row),
  );
  const others = new Map<string, number>();
  const second: number[] = [];
  for (const [uid, identity] of [...(await identitiesOf(client, rows))].sort(([a], [b]) => a - b)) {
    if (!own.has(uid)) others.set(identity, uid);
    else if (others.delete(identity)) second.push(uid);
  }
  if (second.length > 0) await client.remove(second);
  return second;
}

/** Messages marked for deletion don't count as copies. */
const isStaying = ({ flags }: FetchedMessage) => !flags?.has('\\Deleted');

/**
 * Builds a key that identifies each letter. Without a Message-ID, the text is part of the key. Letters that can't be
 * identified reliably, for example without any date, get no key.
 */
async function identitiesOf(
  client: ImapClient,
  rows: readonly FetchedMessage[],
): Promise<Map<number, string>> {
  const dated = rows.filter(({ size, internalDate, headers }) => {
    return size && internalDate && /^(?:message-id|date|received):\s*\S/im.test(headerText(headers));
  });
  const nameless = dated.filter(({ headers }) => !/^message-id:\s*\S/im.test(headerText(headers)));
  const uids = nameless.map(({ uid }) => uid);
  const texts = new Map<number, string>();
  for (const { uid, bodyParts } of uids.length > 0 ? await client.fetch(uids, TEXT) : []) {
    texts.set(uid, Buffer.concat([...(bodyParts?.values() ?? [])]).toString('latin1'));
  }
  return new Map(
    dated.map(({ uid, size, internalDate, headers }) => {
      const header = headerText(headers);
      // Some servers use the time of copying as a copy's arrival time, so it counts only if the header has no
      // "Received" field.
      const arrival = /^received:\s*\S/im.test(header) ? undefined : internalDate;
      return [uid, JSON.stringify([size, arrival, header, texts.get(uid)])];
    }),
  );
}

const headerText = (headers: Buffer | undefined) => headers?.toString('latin1') ?? '';
