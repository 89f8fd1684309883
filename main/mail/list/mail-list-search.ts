import { UserError } from '../../../shared/user-error.ts';
import { refusalOf } from '../../kit/mail-refusal.ts';
import type { FetchedMessage, FetchItems, ImapClient, ImapSearch } from '../imap/imap-client.ts';

const FIRST_SPAN = 1_024;
const WIDEST_SPAN = 1_048_576;
const SCAN_SIZE = 96;

/** Returns UIDs, newest first. A refused search is an error, not an empty result. */
async function searchNewestFirst(client: ImapClient, criteria: ImapSearch): Promise<number[]> {
  try {
    return (await client.search(criteria)).reverse();
  } catch (error) {
    if (refusalOf(error) !== 'request') throw error;
    throw new UserError('Не удалось получить список писем.', { code: 'SEARCH_FAILED', cause: error });
  }
}

/**
 * Finds up to `wanted` + 1 matching UIDs below the boundary, newest first. The last one only shows that there are
 * more. The searched range grows step by step, so that a huge folder isn't searched completely for one page.
 */
export async function findPageUids(
  client: ImapClient,
  criteria: ImapSearch,
  wanted: number,
  beforeUid: number | undefined,
): Promise<number[]> {
  const uidNext = client.mailbox?.uidNext;
  if (!uidNext) {
    const range = beforeUid === undefined ? {} : { uid: `1:${beforeUid - 1}` };
    const all = { ...criteria, ...range };
    const uids = await searchNewestFirst(client, Object.keys(all).length > 0 ? all : { all: true });
    return uids.slice(0, wanted + 1);
  }
  const found: number[] = [];
  let end = Math.min(uidNext, beforeUid ?? uidNext) - 1;
  let span = FIRST_SPAN;
  while (end > 0 && found.length <= wanted) {
    const start = Math.max(1, end - span + 1);
    const uids = await searchNewestFirst(client, { ...criteria, uid: `${start}:${end}` });
    found.push(...uids.slice(0, wanted + 1 - found.length));
    end = start - 1;
    if (uids.length < wanted) span = Math.min(span * 2, WIDEST_SPAN);
  }
  return found;
}

/** Finds messages that can be filtered only by their fetched data, and the UID below which the next page starts. */
export async function findMatchingPage(
  client: ImapClient,
  criteria: ImapSearch,
  wanted: number,
  beforeUid: number | undefined,
  items: FetchItems,
  matches: (row: FetchedMessage) => boolean,
): Promise<{ rows: FetchedMessage[]; boundary: number | undefined }> {
  const matching: FetchedMessage[] = [];
  let next = beforeUid;
  while (next !== 1 && matching.length <= wanted) {
    const uids = await findPageUids(client, criteria, SCAN_SIZE, next);
    const scanned = uids.slice(0, SCAN_SIZE);
    if (scanned.length === 0) break;
    const rows = await client.fetch(scanned, items);
    matching.push(...rows.filter(matches).sort((a, b) => b.uid - a.uid));
    if (uids.length <= SCAN_SIZE) break;
    next = scanned.at(-1);
  }
  const rows = matching.slice(0, wanted);
  return { rows, boundary: matching.length > wanted ? rows.at(-1)?.uid : undefined };
}
