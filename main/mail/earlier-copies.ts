import type { FetchedMessage, ImapClient } from './imap/imap-client.ts';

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
