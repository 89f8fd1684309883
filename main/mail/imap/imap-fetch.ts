import type { FetchMessageObject, ImapAttribute, ImapResponse, MailboxObject } from 'imapflow';
import { isUid } from '../../../shared/mail/message.ts';
import { connectionLost, ImapFailure } from './imap-failure.ts';
import {
  type Argument,
  formatMessageResponse,
  hasCapability,
  mergeFetchRows,
} from './library/imap-library.ts';
import { atom, type ImapSession } from './library/imap-session.ts';

export type FetchedMessage = FetchMessageObject;
type Piece = { start?: number; maxLength: number };

/** What to ask for. The UID and the server's lasting id, where it has one, always come along. */
export type FetchItems = {
  uid?: true;
  flags?: boolean;
  internalDate?: boolean;
  size?: boolean;
  bodyStructure?: boolean;
  /** The labels besides that of the open folder. Only Gmail has any. */
  labels?: boolean;
  source?: true | Piece;
  /** What is longer comes without its source. */
  mostSourceBytes?: number;
  /** The beginning of some header fields. All that are asked for come as one text in `headers`. */
  headers?: readonly { fields: readonly string[]; maxLength: number }[];
  bodyParts?: readonly (Piece & { key: string })[];
  /** Only messages with a later change than the server's count of changes says. */
  changedSince?: string;
};

/**
 * What stands for a description that nobody can read: it is too long, or the server broke off an attachment's name at
 * a quote.
 */
const MANY_PARTS = { type: 'multipart/mixed', childNodes: [{ type: 'application/octet-stream' }] };
const MAX_TRIES = 4;
/** Far more than people give one message. */
const MOST_MARKS = 100;
const LINE_END = Buffer.from('\r\n');

/**
 * The messages of a range like "5:9,12" that are still there. A server may spread one over several answers, and puts
 * what others changed meanwhile between them.
 */
export async function fetchMessages(
  session: ImapSession,
  command: 'FETCH' | 'UID FETCH',
  range: string,
  items: FetchItems,
  /** Filled as they come, for what a lost connection leaves. */
  messages = new Map<number, FetchedMessage>(),
): Promise<FetchedMessage[]> {
  let answers = 0;
  let nameless = 0;
  const collect = collector(command, range, items, messages);
  const take = (row: FetchedMessage) => {
    answers += 1;
    if (!collect(row)) nameless += 1;
  };

  const unread = await ask(session, command, range, items, take);
  if (unread.length > 0 && items.bodyStructure) {
    const { bodyStructure, ...rest } = items;
    await ask(session, 'FETCH', unread.join(','), rest, (row) => take({ ...row, bodyStructure: MANY_PARTS }));
  }
  // Of a few changes all may be told in passing, without their names.
  if (answers > 0 && nameless === answers && !items.changedSince) {
    // It would look as if every message had gone.
    throw new ImapFailure('Почтовый сервер прислал неполный ответ.', { code: 'InvalidResponse' });
  }
  return [...messages.values()];
}

/** For a folder that the library doesn't know to be open. What can't be read at once is missing. */
export async function fetchOnce(
  session: ImapSession,
  path: string,
  command: 'FETCH' | 'UID FETCH',
  range: string,
  items: FetchItems,
): Promise<FetchedMessage[]> {
  const messages = new Map<number, FetchedMessage>();
  const mailbox = { path } as MailboxObject;
  await execute(session, mailbox, command, range, items, collector(command, range, items, messages));
  return [...messages.values()];
}

/** Takes the answers together that a server gives about one message. False for one without its name. */
function collector(
  command: 'FETCH' | 'UID FETCH',
  range: string,
  items: FetchItems,
  messages: Map<number, FetchedMessage>,
) {
  const { has, count } = inRange(range);
  const isAsked = ({ seq, uid }: FetchedMessage) => {
    if (command === 'UID FETCH') return has(uid);
    // A server may say of any number of messages that they have the same place.
    return has(seq) && (messages.has(uid) || messages.size < count);
  };
  return (row: FetchedMessage): boolean => {
    if (!isUid(row.uid)) return false;
    if (isAsked(row)) {
      const known = messages.get(row.uid);
      const wanted = asLongAsAsked(row, items);
      messages.set(row.uid, known ? mergeFetchRows([known, wanted]) : wanted);
    }
    return true;
  };
}

/** Some servers pass over how much was asked for. A page of what they may send instead would fill the memory. */
function asLongAsAsked(row: FetchedMessage, items: FetchItems): FetchedMessage {
  const { headers = [], bodyParts = [], mostSourceBytes = Infinity } = items;
  const cut = (piece: Buffer, most: number) =>
    piece.length > most ? Buffer.from(piece.subarray(0, most)) : piece;
  // One group of fields may be longer at the cost of the others.
  const mostHeaders = 2 * headers.reduce((sum, { maxLength }) => sum + maxLength, 0);
  const mostOfPart = Math.max(...bodyParts.map(({ maxLength }) => maxLength));
  const { source, ...rest } = row;
  const { flags } = rest;
  return {
    ...rest,
    ...(flags && flags.size > MOST_MARKS && { flags: new Set([...flags].slice(0, MOST_MARKS)) }),
    ...(source && source.length <= mostSourceBytes && { source }),
    ...(row.headers && { headers: cut(row.headers, mostHeaders) }),
    ...(row.bodyParts && {
      bodyParts: new Map(Array.from(row.bodyParts, ([key, part]) => [key, cut(part, mostOfPart)])),
    }),
  };
}

/** The library takes long to read the names of header fields, and keeps only the last text of them. */
async function readRow(response: ImapResponse, mailbox: MailboxObject): Promise<FetchedMessage> {
  const [kind = null, items] = response.attributes ?? [];
  if (!Array.isArray(items)) return formatMessageResponse(response, mailbox);
  const headers: Buffer[] = [];
  const others: ImapAttribute[] = [];
  for (let index = 0; index < items.length; index += 2) {
    const [name = null, item = null] = items.slice(index, index + 2);
    if (name?.section?.[0]?.value !== 'HEADER.FIELDS') others.push(name, item);
    else if (item?.value) headers.push(Buffer.from(item.value as string | Buffer), LINE_END);
  }
  const row = await formatMessageResponse({ ...response, attributes: [kind, others] }, mailbox);
  return headers.length > 0 ? { ...row, headers: Buffer.concat(headers) } : row;
}

/** Gives the sequence numbers of messages whose description could not be read. */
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
      // The session has waited as the server asked it to.
      if (!(error instanceof ImapFailure) || error.code !== 'ETHROTTLE' || attempt === MAX_TRIES) throw error;
    }
  }
}

/** Parts are asked for in several questions at once, and may come before the server is done with the question before. */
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
      { FETCH: async (response) => onRow(await readRow(response, mailbox)) },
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
  const { flags, internalDate, size, bodyStructure, labels, source, headers = [], bodyParts = [] } = items;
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
    ...headers.map(({ fields, maxLength }) =>
      body([atom('HEADER.FIELDS'), fields.map((field) => atom(field.toUpperCase()))], { maxLength }),
    ),
    ...bodyParts.map(({ key, ...piece }) => body([atom(key)], piece)),
    ...(source ? [body([], source === true ? undefined : source)] : []),
  ];
}

/** With PEEK nothing is marked as read. */
function body(section: Argument[], piece?: Piece): Argument {
  const partial = piece && { partial: [piece.start ?? 0, piece.maxLength] };
  return { ...atom('BODY.PEEK'), section, ...partial };
}

function inRange(range: string): { has(number: number): boolean; count: number } {
  const spans = range.split(',').map((part) => {
    const [first = 0, last = first] = part.split(':').map((end) => (end === '*' ? Infinity : Number(end)));
    return { first, last };
  });
  return {
    has: (number) => spans.some(({ first, last }) => number >= first && number <= last),
    count: spans.reduce((sum, { first, last }) => sum + last - first + 1, 0),
  };
}
