import type { MailboxObject } from 'imapflow';
import { isUid } from '../../../shared/mail/message.ts';
import type { FetchedMessage, FetchItems, Piece } from './imap-client.ts';
import { connectionLost, ImapFailure } from './imap-failure.ts';
import {
  type Argument,
  formatMessageResponse,
  hasCapability,
  mergeFetchRows,
} from './library/imap-library.ts';
import { atom, type ImapSession } from './library/imap-session.ts';

/**
 * Replaces an unreadable body structure: one that is too long, or that the server has cut off at a quote in an
 * attachment's name.
 */
const MANY_PARTS = { type: 'multipart/mixed', childNodes: [{ type: 'application/octet-stream' }] };
const MAX_TRIES = 4;

/**
 * Fetches the existing messages of a range such as "5:9,12". A server may split a message's data over several
 * responses, and mix in changes by other programs.
 */
export async function fetchMessages(
  session: ImapSession,
  command: 'FETCH' | 'UID FETCH',
  range: string,
  items: FetchItems,
  /** Filled during the fetch, so that the received part is kept if the connection is lost. */
  messages = new Map<number, FetchedMessage>(),
): Promise<FetchedMessage[]> {
  const take = collector(command, range, messages);
  const unread = await ask(session, command, range, items, take);
  if (unread.length > 0 && items.bodyStructure) {
    const { bodyStructure, ...rest } = items;
    await ask(session, 'FETCH', unread.join(','), rest, (row) => take({ ...row, bodyStructure: MANY_PARTS }));
  }
  return [...messages.values()];
}

/**
 * Fetches from a folder that the library doesn't consider open. Messages that can't be read at the first attempt are
 * left out.
 */
export async function fetchOnce(
  session: ImapSession,
  path: string,
  command: 'FETCH' | 'UID FETCH',
  range: string,
  items: FetchItems,
): Promise<FetchedMessage[]> {
  const messages = new Map<number, FetchedMessage>();
  const mailbox = { path } as MailboxObject;
  await execute(session, mailbox, command, range, items, collector(command, range, messages));
  return [...messages.values()];
}

/** Merges the server's responses for each message, and ignores notices about other messages. */
function collector(command: 'FETCH' | 'UID FETCH', range: string, messages: Map<number, FetchedMessage>) {
  const spans = range
    .split(',')
    .map((part) => part.split(':').map((end) => (end === '*' ? Infinity : Number(end))));
  return (row: FetchedMessage): void => {
    const number = command === 'FETCH' ? row.seq : row.uid;
    const isAsked = spans.some(([first = 0, last = first]) => number >= first && number <= last);
    if (!isAsked || !isUid(row.uid)) return;
    const known = messages.get(row.uid);
    messages.set(row.uid, known ? mergeFetchRows([known, row]) : row);
  };
}

/** Sends the request. Returns the sequence numbers of messages whose data could not be read. */
async function ask(
  session: ImapSession,
  command: string,
  range: string,
  items: FetchItems,
  onRow: (row: FetchedMessage) => void,
): Promise<number[]> {
  const { mailbox } = session;
  if (!mailbox) throw connectionLost();
  const read = (row: FetchedMessage) => {
    session.limits.unread.delete(row.seq);
    onRow(row);
  };
  for (let attempt = 1; ; attempt += 1) {
    try {
      let unread: number[] = [];
      await execute(session, mailbox, command, range, items, read, () => {
        unread = [...session.limits.unread];
      });
      return unread;
    } catch (error) {
      // The session has already waited as long as the server asked.
      if (!(error instanceof ImapFailure) || error.code !== 'ETHROTTLE' || attempt === MAX_TRIES) throw error;
    }
  }
}

/**
 * Sends a FETCH. Requests for message parts run in parallel, so a response may arrive before the previous command has
 * ended and is passed to all of them.
 */
async function execute(
  session: ImapSession,
  mailbox: MailboxObject,
  command: string,
  range: string,
  items: FetchItems,
  read: (row: FetchedMessage) => void,
  onEnd?: () => void,
): Promise<void> {
  const { partReaders } = session;
  const isShared = items.bodyParts !== undefined;
  const folder = session.examined ?? session.mailbox;
  const readAll = (row: FetchedMessage) => {
    for (const [reader, place] of partReaders) if (place === folder) reader(row);
  };
  const onRow = isShared ? readAll : read;
  if (isShared) partReaders.set(read, folder);
  try {
    const args = fetchArguments(session, range, items);
    await session.execute(
      command,
      args,
      { FETCH: async (response) => onRow(await formatMessageResponse(response, mailbox)) },
      { isShared, onRow, ...(onEnd && { onEnd }) },
    );
  } finally {
    partReaders.delete(read);
  }
}

function fetchArguments(session: ImapSession, range: string, items: FetchItems): Argument[] {
  const { changedSince } = items;
  return [
    { type: 'SEQUENCE', value: range },
    itemNames(session, items),
    ...(changedSince ? [[atom('CHANGEDSINCE'), atom(changedSince)]] : []),
  ];
}

function itemNames(session: ImapSession, items: FetchItems): Argument[] {
  const { flags, internalDate, size, bodyStructure, labels, source, headers, bodyParts = [] } = items;
  const lastingId = hasCapability(session, 'OBJECTID') ? 'EMAILID' : 'X-GM-MSGID';
  const hasLastingId = lastingId === 'EMAILID' || session.capabilities.has('X-GM-EXT-1');
  return [
    atom('UID'),
    ...(flags ? [atom('FLAGS')] : []),
    ...(internalDate ? [atom('INTERNALDATE')] : []),
    ...(size ? [atom('RFC822.SIZE')] : []),
    ...(bodyStructure ? [atom('BODYSTRUCTURE')] : []),
    ...(labels && session.capabilities.has('X-GM-EXT-1') ? [atom('X-GM-LABELS')] : []),
    ...(hasLastingId ? [atom(lastingId)] : []),
    ...(headers
      ? [body([atom('HEADER.FIELDS'), headers.fields.map((field) => atom(field.toUpperCase()))], headers)]
      : []),
    ...bodyParts.map(({ key, ...piece }) => body([atom(key)], piece)),
    ...(source ? [body([], source === true ? undefined : source)] : []),
  ];
}

/** PEEK prevents messages from being marked as read. */
function body(section: Argument[], piece?: Piece): Argument {
  const partial = piece && { partial: [piece.start ?? 0, piece.maxLength] };
  return { ...atom('BODY.PEEK'), section, ...partial };
}
