import type { FetchedMessage, FetchItems } from './imap-fetch.ts';
import { messageSet } from './library/imap-session.ts';

/** The header fields of nearly all letters are shorter. */
export const MAX_JOINED_LENGTH = 8 * 1024;

type Question = [command: 'FETCH' | 'UID FETCH', range: string, items: FetchItems];
export type Ask = (...question: Question) => Promise<FetchedMessage[]>;

/**
 * Requests all header fields as one piece, because separate pieces increase the data of a list by up to a sixth. If
 * the piece is cut off, for example by hundreds of recipients, the groups are requested separately.
 */
export async function fetchJoined(ask: Ask, ...[command, range, items]: Question): Promise<FetchedMessage[]> {
  const { headers = [] } = items;
  if (headers.length < 2) return ask(command, range, items);
  const joined = { fields: headers.flatMap(({ fields }) => fields), maxLength: MAX_JOINED_LENGTH };
  const rows = await ask(command, range, { ...items, headers: [joined] });
  const full = rows.filter((row) => Number(row.headers?.length) >= MAX_JOINED_LENGTH);
  if (full.length === 0) return rows;
  const uids = messageSet(full.map(({ uid }) => uid)).value;
  const separate = new Map((await ask('UID FETCH', uids, { headers })).map((row) => [row.uid, row.headers]));
  return rows.map((row) => {
    const whole = separate.get(row.uid);
    return whole ? { ...row, headers: whole } : row;
  });
}
