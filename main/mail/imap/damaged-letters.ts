import { ImapFailure, isServerRefusal } from './imap-failure.ts';
import { type FetchedMessage, type FetchItems, fetchMessages } from './imap-fetch.ts';
import { type ImapSession, messageSet } from './library/imap-session.ts';

const MAX_TRIES = 30;
/** Previews aren't worth more sign-ins than this. */
const MAX_TRIES_FOR_PREVIEWS = 8;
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
  const uids = known.map(({ uid }) => uid);
  const damaged = await fetchReadable(session, uids, items, found);
  return known.map((row) => (damaged.has(row.uid) ? { ...row, size: 0 } : (found.get(row.uid) ?? row)));
}

/** Adds the readable letters to `found` and returns the UIDs of the others. */
async function fetchReadable(
  session: () => Promise<ImapSession>,
  wanted: readonly number[],
  items: FetchItems,
  found: Map<number, FetchedMessage>,
): Promise<ReadonlySet<number>> {
  const [content, maxTries] = items.headers
    ? (['headers', MAX_TRIES] as const)
    : (['bodyParts', MAX_TRIES_FOR_PREVIEWS] as const);
  const isMissing = (uid: number) => !found.get(uid)?.[content];
  const groups = [wanted.filter(isMissing)];
  const damaged = new Set<number>();
  for (let tries = 1; groups.length > 0; tries += 1) {
    const [uids = []] = groups.splice(0, 1);
    const current = await session();
    try {
      if (uids.length > 0) await fetchMessages(current, 'UID FETCH', messageSet(uids).value, items, found);
    } catch (error) {
      if (tries === maxTries || !mayBeDamage(current, error)) throw error;
      const rest = uids.filter(isMissing);
      // Most servers first send the letters before the damaged one, which is then the first of the rest.
      const middle = rest.length < uids.length ? 1 : Math.ceil(rest.length / 2);
      const [only] = uids;
      if (uids.length === 1 && only !== undefined) damaged.add(only);
      else groups.unshift(rest.slice(0, middle), rest.slice(middle));
    }
  }
  return damaged;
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
  return isServerRefusal(error) || code === 'NoConnection' || serverResponseCode === 'SERVERBUG';
}
