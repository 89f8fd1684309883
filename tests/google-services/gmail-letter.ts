/*
 * Turns the raw source of a letter into a tree of parts, and that tree into readable text. The
 * source is first read as one character per byte and split at the first empty line into headers
 * and content; a multipart content is then split at its boundary and each piece goes through the
 * same reading again. Characters are put together from the bytes only at the end, in header values
 * and in the chosen text. Callers that need just the headers can skip the tree, while text and
 * snippet are derived from it. Nothing is kept between calls.
 */
import libmime from 'libmime';
import { escapeHtml } from '../../shared/html.ts';

type Header = { name: string; value: string };
type Part = {
  partId: string;
  mimeType: string;
  filename: string;
  headers: Header[];
  body: { size: number; attachmentId?: string; data?: string };
  parts: Part[];
};
type Source = string | Uint8Array;

const SNIPPET_LENGTH = 200;

/**
 * The buffer shares memory with a byte source instead of copying it. Offset and length are needed
 * because a view may cover just a part of its underlying buffer.
 */
export const letterBytes = (source: Source): Buffer =>
  typeof source === 'string'
    ? Buffer.from(source)
    : Buffer.from(source.buffer, source.byteOffset, source.byteLength);

/** One character per byte, so that lengths and positions are those of the bytes. */
const asLatin = (source: Source) => letterBytes(source).toString('latin1');
/**
 * Undoes the reading by bytes for values sent in raw UTF-8: the two characters D0 9F become one
 * "П" again. Pure ASCII needs no conversion.
 */
const asUtf8 = (text: string) => (/[\x80-\xff]/.test(text) ? Buffer.from(text, 'latin1').toString() : text);

const headerEnd = /\r?\n\r?\n/;

/** Returns the header fields as sent, with encoded words, each on one line. */
export function letterHeaders(source: Source): Header[] {
  // Longer than any header; the letter itself may be large.
  const start = typeof source === 'string' ? source.slice(0, 128_000) : source.subarray(0, 128_000);
  return readHeaders(asLatin(start).split(headerEnd, 1)[0] ?? '');
}

/**
 * A folded field is joined by removing the line break but not the space or tab after it, so words
 * stay apart.
 */
function readHeaders(section: string): Header[] {
  return section
    .replace(/\r?\n(?=[ \t])/g, '')
    .split(/\r?\n/)
    .flatMap((line) => {
      // A line without a name directly followed by a colon is dropped, not reported.
      const [, name = '', value = ''] = /^([^:\s]+):\s*(.*)$/.exec(line) ?? [];
      return name ? [{ name, value: asUtf8(value) }] : [];
    });
}

/**
 * With several fields of one name the first wins. A missing field and an empty one both give an
 * empty string.
 */
export function headerValue(headers: readonly Header[], name: string): string {
  return headers.find((header) => header.name.toLowerCase() === name.toLowerCase())?.value ?? '';
}

export const readLetter = (source: Source): Part => readPart(asLatin(source), '');

function readPart(source: string, partId: string): Part {
  const end = headerEnd.exec(source);
  const headers = readHeaders(end ? source.slice(0, end.index) : source);
  const content = end ? source.slice(end.index + end[0].length) : '';
  const type = libmime.parseHeaderValue(headerValue(headers, 'Content-Type') || 'text/plain');
  const disposition = libmime.parseHeaderValue(headerValue(headers, 'Content-Disposition'));
  const filename = libmime.decodeWords(disposition.params.filename ?? type.params.name ?? '');
  const mimeType = type.value.toLowerCase();
  const { boundary } = type.params;
  const isMultipart = mimeType.startsWith('multipart/') && boundary !== undefined;
  // The root has an empty id, its parts are "0" and "1", and the parts of "1" are "1.0" and "1.1".
  const below = (index: number) => (partId ? `${partId}.${index}` : String(index));
  return {
    partId,
    mimeType,
    filename,
    headers,
    // Decoded on demand, because decoding takes longest and most replies leave it out.
    get body() {
      const bytes = isMultipart ? Buffer.alloc(0) : decodeContent(content, headers);
      // A file is announced by size and id without its data. In part "1" the id is "file-1.0".
      if (filename) return { size: bytes.length, attachmentId: `file-${below(0)}` };
      return { size: bytes.length, ...(!isMultipart && { data: bytes.toString('base64url') }) };
    },
    parts: isMultipart
      ? splitParts(content, boundary).map((part, index) => readPart(part, below(index)))
      : [],
  };
}

function splitParts(content: string, boundary: string): string[] {
  const escaped = boundary.replace(/[^\w]/g, '\\$&');
  // The added line break lets a boundary on the very first line match, as the pattern expects a
  // break before it. What precedes the first boundary is discarded.
  const [, ...rest] = `\n${content}`.split(new RegExp(`\\r?\\n--${escaped}(--)?[ \\t]*(?=\\r?\\n|$)`));
  // The splitting captures "--" before the epilogue and nothing before each part.
  const parts: string[] = [];
  // For two parts `rest` is undefined, first, undefined, second, "--", epilogue, so the loop ends
  // at "--". If the closing boundary is missing, it ends with the list.
  for (let index = 0; index < rest.length && rest[index] === undefined; index += 2) {
    parts.push((rest[index + 1] ?? '').replace(/^\r?\n/, ''));
  }
  return parts;
}

function decodeContent(content: string, headers: readonly Header[]): Buffer {
  const encoding = headerValue(headers, 'Content-Transfer-Encoding').toLowerCase();
  if (encoding === 'base64') return Buffer.from(content, 'base64');
  if (encoding !== 'quoted-printable') return Buffer.from(content, 'latin1');
  // Soft line breaks go first. In the other order "=3D" at the end of a line would become "=" and
  // be removed together with the break.
  const text = content
    .replace(/=[ \t]*\r?\n/g, '')
    .replace(/=([\dA-F]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(text, 'latin1');
}

/** Returns the readable text of a letter on one line. */
export function letterText(letter: Part): string {
  // Parts with a filename are left out, so that an attached text file isn't taken for the letter
  // itself.
  const texts = allParts(letter).filter(({ filename }) => !filename);
  const plain = texts.find(({ mimeType }) => mimeType === 'text/plain');
  const chosen = plain ?? texts.find(({ mimeType }) => mimeType === 'text/html');
  if (!chosen) return '';
  const { charset = 'utf-8' } = libmime.parseHeaderValue(headerValue(chosen.headers, 'Content-Type')).params;
  const text = new TextDecoder(charset).decode(Buffer.from(chosen.body.data ?? '', 'base64url'));
  return (plain ? text : withoutTags(text)).replace(/\s+/g, ' ').trim();
}

/**
 * "&amp;" is replaced last, so that "&amp;lt;" gives the text "&lt;" and not "<".
 */
const withoutTags = (html: string) =>
  html
    .replace(/<(style|script|title)\b.*?<\/\1>|<[^>]*>/gis, ' ')
    .replace(/&(?:nbsp|#160);/g, ' ')
    .replace(/&quot;/g, '"')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&amp;/g, '&');

/** Gmail escapes the snippet for HTML, although it is plain text. */
export const snippetOf = (letter: Part) => escapeHtml(letterText(letter).slice(0, SNIPPET_LENGTH));

/**
 * Each part comes before those inside it, in the order of the letter, so a search finds the
 * earliest match.
 */
export function allParts(part: Part): Part[] {
  return [part, ...part.parts.flatMap(allParts)];
}
