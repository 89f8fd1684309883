/** What IMAP allows in the name of a mark, and what the library reads although it is forbidden. */
const IS_READABLE = /^(?:\\?[^\0- "%()*\\\]{\x7f][^\0- "%()*\\{\x7f]*|\\\*)$/;
const START = 'FLAGS (';
/** Behind the list comes the next item, or the end of all items. */
const END = /\)(?=\)*$| [A-Z])/;

/**
 * Some servers pass on marks that other programs gave a message, whatever characters are in them. The library can't read
 * such a line, and the message would be missing.
 */
export function withoutForbiddenMarks(line: Buffer): Buffer {
  const start = line.indexOf(START) + START.length;
  if (start < START.length || isQuoted(line, start)) return line;
  const rest = line.toString('latin1', start);
  const end = END.exec(rest)?.index ?? 0;
  const marks = rest.slice(0, end).split(' ');
  const readable = marks.filter((mark) => IS_READABLE.test(mark));
  if (end === 0 || readable.length === marks.length) return line;
  return Buffer.from(line.toString('latin1', 0, start) + readable.join(' ') + rest.slice(end), 'latin1');
}

/** Then it belongs to a name that somebody gave a file. */
function isQuoted(line: Buffer, end: number): boolean {
  const quotes = line.toString('latin1', 0, end).match(/\\.|"/g) ?? [];
  return quotes.filter((quote) => quote === '"').length % 2 === 1;
}
