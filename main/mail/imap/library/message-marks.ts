/** Flag names that IMAP allows, and forbidden ones that the library can still parse. */
const IS_READABLE = /^(?:\\?[^\0- "%()*\\\]{\x7f][^\0- "%()*\\{\x7f]*|\\\*)$/;
const START = 'FLAGS (';
/** The list is followed by the next item or the end of all items. */
const END = /\)(?=\)*$| [A-Z])/;

/**
 * Removes invalid flags from a response. Some servers pass on flags that other programs have set, with any
 * characters. The library can't parse such a line, and the message would be missing.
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

/** Inside quotes, the text is part of an attachment's file name. */
function isQuoted(line: Buffer, end: number): boolean {
  const quotes = line.toString('latin1', 0, end).match(/\\.|"/g) ?? [];
  return quotes.filter((quote) => quote === '"').length % 2 === 1;
}
