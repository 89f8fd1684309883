/*
 * Turns one FETCH response into a message object in a single pass from left to right. The nested
 * functions share a cursor that moves past each name and value, while the contents of literals
 * come from a separate array, in the order of their markers. An undefined result at any point
 * makes the session fall back to the library's handler.
 */
import { isAscii } from 'node:buffer';
import type { ImapAttribute } from 'imapflow';
import type { FetchedMessage } from '../imap-client.ts';
import { parseBodystructure } from './imap-library.ts';

const START = /^\* (\d{1,9}) FETCH \(/;
const NAME =
  /(UID|FLAGS|INTERNALDATE|RFC822\.SIZE|BODYSTRUCTURE|BODY\[([\d.]+|HEADER\.FIELDS \([^()"]*\))\](?:<0>)?) /y;
const VALUE = /(?:"([^"\\]*)"|(\{\d+\}\r\n)|([\w$\\.+-]+))(?=[ )])/y;
/** Deeper nesting occurs only in malicious letters. */
const MAX_DEPTH = 20;

/**
 * Parses the data of one message in the format that nearly all servers use, many times faster than the library.
 * Anything unusual is left to the library.
 */
export function readUsualRow(payload: Buffer, literals: readonly Buffer[] = []): FetchedMessage | undefined {
  // Any other byte leaves an empty text, which fails at the first pattern.
  const text = isAscii(payload) ? payload.toString('latin1') : '';
  const start = START.exec(text);
  if (!start) return undefined;
  let at = start[0].length;
  let nextLiteral = 0;

  /** Undefined for an unusual format. */
  function value(depth = 1): ImapAttribute | undefined {
    // The outermost list has depth 1, so 20 nested lists are read and a 21st ends the attempt.
    if (text[at] === '(') return depth > MAX_DEPTH ? undefined : list(depth);
    VALUE.lastIndex = at;
    const [all, quoted, literal, atom] = VALUE.exec(text) ?? [];
    if (all === undefined) return undefined;
    at += all.length;
    if (atom === 'NIL') return null;
    if (atom !== undefined) return { type: 'ATOM', value: atom };
    const value = literal === undefined ? quoted : literals[nextLiteral++];
    return { type: 'STRING', value };
  }

  function list(depth: number): ImapAttribute | undefined {
    const items: ImapAttribute[] = [];
    at += 1;
    while (text[at] !== ')') {
      // Lists may follow each other directly, as in "((...)(...))", but other values need a space
      // before them.
      if (items.length > 0 && text[at] === ' ') at += 1;
      else if (items.length > 0 && text[at] !== '(') return undefined;
      const item = value(depth + 1);
      if (item === undefined) return undefined;
      items.push(item);
    }
    at += 1;
    return items;
  }

  const row: FetchedMessage = { seq: Number(start[1]), uid: 0 };
  const bodyParts = new Map<string, Buffer>();
  for (let end = ' '; end === ' '; at += 1) {
    NAME.lastIndex = at;
    const [all, name, section] = NAME.exec(text) ?? [];
    if (!all) return undefined;
    at += all.length;
    const item = value();
    // NIL is accepted inside a list, but as the whole value of an item it is null and ends the
    // attempt.
    if (!item) return undefined;
    if (Array.isArray(item)) {
      if (name === 'FLAGS') row.flags = new Set(item.map((mark) => String(mark?.value)));
      else if (name === 'BODYSTRUCTURE') row.bodyStructure = parseBodystructure(item);
      else return undefined;
    } else if (section) {
      const content = Buffer.isBuffer(item.value) ? item.value : Buffer.from(String(item.value));
      if (section.startsWith('H')) row.headers = content;
      else bodyParts.set(section, content);
    } else if (name === 'INTERNALDATE') row.internalDate = new Date(String(item.value));
    else if (name === 'UID') row.uid = Number(item.value);
    else if (name === 'RFC822.SIZE') row.size = Number(item.value);
    else return undefined;
    end = text[at] ?? '';
  }
  if (bodyParts.size > 0) row.bodyParts = bodyParts;
  const { uid, size = 0, internalDate = 0 } = row;
  // A missing UID stays 0 and is refused. A missing size or date passes as 0, while NaN from a
  // malformed one fails the comparison.
  return at === text.length && uid > 0 && size >= 0 && Number(internalDate) >= 0 ? row : undefined;
}
