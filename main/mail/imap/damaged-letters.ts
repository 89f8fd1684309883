import { refusalOf } from '../../kit/mail-refusal.ts';
import type { FetchedMessage, FetchItems } from './imap-client.ts';
import { ImapFailure } from './imap-failure.ts';
import { fetchMessages } from './imap-fetch.ts';
import { search } from './imap-search.ts';
import { type ImapSession, messageSet } from './library/imap-session.ts';

/** Each lost connection costs another sign-in, which servers limit. */
const MAX_LOST = 4;
/** No letter has this field, so a search for letters without it finds all that the server can read. */
const NO_LETTER = { header: { 'x-velmora-unused': 'x' } };
/** Servers can return these without opening the letter. */
const KNOWN_WITHOUT_LETTER = { flags: true, internalDate: true } as const;

/**
 * Fetches the data for message lists. If the server can't read one of the letters, it refuses the whole request or closes
 * the connection, every time. That letter is then requested without its content, and the others are listed as usual.
 */
export async function fetchListed(
  session: () => Promise<ImapSession>,
  command: 'FETCH' | 'UID FETCH',
  range: string,
  items: FetchItems,
): Promise<FetchedMessage[]> {
  const found = new Map<number, FetchedMessage>();
  const first = await session();
  try {
    return await fetchMessages(first, command, range, items, found);
  } catch (error) {
    if (!mayBeDamage(first, error)) throw error;
  }
  const known = await fetchMessages(await session(), command, range, KNOWN_WITHOUT_LETTER);
  const content = items.headers ? 'headers' : 'bodyParts';
  const isMissing = (uid: number) => !found.get(uid)?.[content];
  const missing = known.map(({ uid }) => uid).filter(isMissing);
  await fetchReadable(session, await readableAmong(await session(), missing), items, found, isMissing);
  return known.map((row) => (isMissing(row.uid) ? { ...row, size: 0 } : (found.get(row.uid) ?? row)));
}

/** Dovecot closes the connection at each damaged letter in a fetch, but a search only leaves them out. */
async function readableAmong(session: ImapSession, uids: readonly number[]): Promise<readonly number[]> {
  if (uids.length < 2) return uids;
  const found: number[] = [];
  try {
    return (await search(session, { uid: messageSet(uids).value, not: NO_LETTER }, found)) ?? uids;
  } catch (error) {
    if (!mayBeDamage(session, error)) throw error;
    return error instanceof ImapFailure && error.serverResponseCode === 'SERVERBUG' ? found : uids;
  }
}

/** Adds the letters that the server can read to `found`. */
async function fetchReadable(
  session: () => Promise<ImapSession>,
  wanted: readonly number[],
  items: FetchItems,
  found: Map<number, FetchedMessage>,
  isMissing: (uid: number) => boolean,
): Promise<void> {
  const groups = [wanted];
  let lost = 0;
  for (let uids = groups.shift(); uids; uids = groups.shift()) {
    if (uids.length === 0) continue;
    const current = await session();
    try {
      await fetchMessages(current, 'UID FETCH', messageSet(uids).value, items, found);
    } catch (error) {
      if (!current.usable) lost += 1;
      if (lost > MAX_LOST || !mayBeDamage(current, error)) throw error;
      const rest = uids.filter(isMissing);
      // Most servers first send the letters before the damaged one, which is then the first of the rest.
      const middle = rest.length < uids.length ? 1 : Math.ceil(rest.length / 2);
      if (uids.length > 1) groups.unshift(rest.slice(0, middle), rest.slice(middle));
    }
  }
}

/** Reads the content of letters. A failure on two connections in a row is not caused by the network. */
export async function readContent<Result>(
  session: () => Promise<ImapSession>,
  read: (session: ImapSession) => Promise<Result>,
): Promise<Result> {
  for (let tries = 1; ; tries += 1) {
    const current = await session();
    try {
      return await read(current);
    } catch (error) {
      if (!mayBeDamage(current, error)) throw error;
      if (tries === 1) continue;
      const message = 'Почтовый сервер не отдал письмо. Повторите позже.';
      throw new ImapFailure(message, { refusal: 'letter', cause: error });
    }
  }
}

function mayBeDamage({ isGivenUp }: ImapSession, error: unknown): boolean {
  if (!(error instanceof ImapFailure) || isGivenUp) return false;
  const { code, serverResponseCode } = error;
  return refusalOf(error) === 'request' || code === 'NoConnection' || serverResponseCode === 'SERVERBUG';
}
