import type { CopiedUids, FetchedMessage, ImapClient } from './imap/imap-client.ts';
import { isServerRefusal } from './imap/imap-failure.ts';

/** Mail that came since the first try lies above the copies. */
const LATER_ARRIVALS = 500;
const IDENTITY = {
  internalDate: true,
  size: true,
  headers: [
    { fields: ['Message-ID'], maxLength: 1_000 },
    { fields: ['Received', 'Date'], maxLength: 8_000 },
  ],
} as const;

/** The newest messages of a folder, by what stays the same when a server copies a message. */
export type LatestMessages = { uidValidity: string; byIdentity: Map<string, number[]> };

/** What a lost copy of `count` messages would have left in the folder; undefined when there is no such folder. */
export async function latestMessages(
  client: ImapClient,
  folder: string,
  count: number,
): Promise<LatestMessages | undefined> {
  try {
    const { exists, uidValidity } = await client.openMailbox(folder, { readOnly: true });
    const first = Math.max(1, exists - count - LATER_ARRIVALS + 1);
    const rows = exists > 0 ? await client.fetchBySequence(`${first}:*`, { ...IDENTITY, flags: true }) : [];
    const byIdentity = new Map<string, number[]>();
    for (const row of rows) {
      const identity = identityOf(row);
      // What is about to be removed there must not count as the copy that stays.
      if (identity === undefined || row.flags?.has('\\Deleted')) continue;
      byIdentity.set(identity, [...(byIdentity.get(identity) ?? []), row.uid]);
    }
    return { uidValidity, byIdentity };
  } catch (error) {
    if (isServerRefusal(error)) return undefined;
    throw error;
  }
}

/** Which of these messages of the open folder were copied before. Each copy stands for one message. */
export async function earlierCopies(
  client: ImapClient,
  uids: readonly number[],
  { uidValidity, byIdentity }: LatestMessages,
): Promise<CopiedUids> {
  const copies = new Map<number, number>();
  if (byIdentity.size === 0) return { uidValidity, uids: copies };
  for (const row of await client.fetch(uids, IDENTITY)) {
    const copy = byIdentity.get(identityOf(row) ?? '')?.pop();
    if (copy !== undefined) copies.set(row.uid, copy);
  }
  return { uidValidity, uids: copies };
}

/** Two letters that agree in all of this are the same one. Without a Message-ID nobody can be sure. */
function identityOf({ size, internalDate, headers }: FetchedMessage): string | undefined {
  const text = headers?.toString('latin1') ?? '';
  if (!size || !internalDate || !/^message-id:\s*\S/im.test(text)) return undefined;
  return JSON.stringify([size, internalDate, text]);
}
