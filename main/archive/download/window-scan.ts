import type { ArchiveMailboxWindow } from '../../mail/access/mail-access.ts';

/** The number of UIDs per request for flags. */
export const UID_WINDOW = 512;

export type UidRange = { first: number; last: number };
/** The messages on the server in a range. UIDs without a row don't exist there. */
export type ScannedRange<Row> = UidRange & { rows: Row[] };

type Scan<Row> = UidRange & {
  /** Starts with the newest message. */
  downwards: boolean;
  limit: number;
  read: (first: number, last: number) => Promise<Row[]>;
  nearestUid: ArchiveMailboxWindow['nearestUid'];
};

/** Reads the next UIDs of a range that have messages. A gap of any length costs one additional request. */
export async function scanWindow<Row>(scan: Scan<Row>): Promise<ScannedRange<Row>> {
  const { first, last, downwards, limit, read, nearestUid } = scan;
  if (first > last) return { first, last, rows: [] };
  const from = downwards ? Math.max(first, last - limit + 1) : first;
  const to = downwards ? last : Math.min(last, first + limit - 1);
  const rows = await read(from, to);
  if (rows.length > 0 || (from === first && to === last)) return { first: from, last: to, rows };

  const nearest = downwards ? await nearestUid(first, from - 1, true) : await nearestUid(to + 1, last, false);
  if (nearest === 0) return { first, last, rows: [] };
  if (downwards) {
    const start = Math.max(first, nearest - limit + 1);
    return { first: start, last, rows: await read(start, nearest) };
  }
  const end = Math.min(last, nearest + limit - 1);
  return { first, last: end, rows: await read(nearest, end) };
}
