import type { ImapResponse, SearchObject } from 'imapflow';
import { isUid } from '../../../shared/mail/message.ts';
import { ImapFailure } from './imap-failure.ts';
import { fetchMessages } from './imap-fetch.ts';
import { MAX_NUMBERS_BYTES } from './library/answer-limits.ts';
import { type Argument, searchCompiler } from './library/imap-library.ts';
import { type ImapSession, textOf } from './library/imap-session.ts';
import { numbersOf } from './number-sets.ts';

/** The number of UIDs in the longest accepted answer. */
const MOST_FOUND = MAX_NUMBERS_BYTES / 8;

/**
 * Returns UIDs in ascending order; undefined if the server returned no result. UIDs received before a refusal are in
 * `found`.
 */
export async function search(
  session: ImapSession,
  criteria: SearchObject,
  found: number[] = [],
): Promise<number[] | undefined> {
  let isAnswered = false;
  let isReadable = true;
  const take = (uids: readonly number[] | undefined) => {
    isAnswered = true;
    isReadable &&= uids !== undefined;
    for (const uid of uids ?? []) if (isUid(uid)) found.push(uid);
  };
  await session.execute('UID SEARCH', searchCompiler(session, criteria) as Argument[], {
    SEARCH: async ({ numbers, attributes = [] }) =>
      take(numbers ?? attributes.map((uid) => Number(textOf(uid)))),
    ESEARCH: async (response) => take(numbersOfRanges(response, MOST_FOUND - found.length)),
  });
  if (!isReadable) return incompleteAnswer();
  found.sort((a, b) => a - b);
  return isAnswered ? found.filter((uid, index) => uid !== found[index - 1]) : undefined;
}

/** Reads ESEARCH results, in which IMAP4rev2 uses ranges. */
function numbersOfRanges({ attributes = [] }: ImapResponse, most: number): number[] | undefined {
  const name = attributes.findIndex((item) => textOf(item)?.toUpperCase() === 'ALL');
  return name === -1 ? [] : numbersOf(textOf(attributes[name + 1]), most);
}

/**
 * Searches a folder that may contain a damaged letter. Dovecot then reports the matches among the other letters and
 * refuses the search. It does the same when the search failed altogether. To distinguish the two, the search is
 * repeated with the newest letter as an additional match: if that is found, all letters were searched.
 */
export async function searchReadable(session: ImapSession, criteria: SearchObject): Promise<number[]> {
  const { found, isRefused } = await searchBeforeRefusal(session, criteria);
  if (!isRefused) return found;
  const last = session.mailbox ? session.mailbox.exists : 0;
  const [newest] = last > 0 ? await fetchMessages(session, 'FETCH', String(last), {}) : [];
  const withNewest = newest && { or: [{ uid: String(newest.uid) }, criteria] };
  const again = withNewest && (await searchBeforeRefusal(session, withNewest));
  if (newest && again?.found.includes(newest.uid)) return found;
  throw new ImapFailure('Почтовый сервер отклонил поиск.', { refusal: 'request' });
}

async function searchBeforeRefusal(session: ImapSession, criteria: SearchObject) {
  const found: number[] = [];
  try {
    return { found: (await search(session, criteria, found)) ?? [], isRefused: false };
  } catch (error) {
    if (!(error instanceof ImapFailure) || error.serverResponseCode !== 'SERVERBUG') throw error;
    return { found: found.sort((a, b) => a - b), isRefused: true };
  }
}

export function incompleteAnswer(): never {
  throw new ImapFailure('Почтовый сервер прислал неполный ответ.', { code: 'InvalidResponse' });
}
