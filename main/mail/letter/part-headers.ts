/*
 * Turns the header of one part into what is shown of it: the name, type and ID of a file, or the
 * lines above a forwarded letter. Fields are read through `partHeader`, which rebuilds the raw
 * header and passes on a charset for text that names none. File names come from the parsed node
 * instead, which is parsed anew if its name can't be read.
 */
import { isUtf8 } from 'node:buffer';
import type { Readable } from 'node:stream';
import { MimeNode } from '@zone-eu/mailsplit';
import { wordDecoder } from './encoded-words.ts';
import { decoderFor } from './letter-charset.ts';
import {
  fieldAddresses,
  fieldDate,
  fieldText,
  fieldValue,
  type LetterHeader,
  readHeader,
} from './letter-header.ts';
import type { LetterText } from './letter-text.ts';
import { libmime } from './libmime.ts';
import { typeOf } from './text-splitter.ts';

/** An attachment while its letter is being read. Unread content is dropped afterwards. */
export type LetterAttachment = {
  /** The position among the attachments, the same each time the letter is read. */
  index: number;
  filename: string | undefined;
  contentType: string;
  contentId: string;
  content: Readable;
};

export function attachmentHeaders(
  node: MimeNode,
  charset: string | undefined,
): Omit<LetterAttachment, 'index' | 'content'> {
  const filename = readable(node, charset).filename || undefined;
  // A specific declared type is kept whatever the name says. A missing or general one is replaced
  // by the name's, so `Заказ.загрузка.pdf` gives `application/pdf`.
  const named = typeOf(node) || 'application/octet-stream';
  const contentType =
    named === 'application/octet-stream' && filename ? libmime.detectMimeType(filename) : named;
  return { filename, contentType, contentId: fieldValue(partHeader(node, charset), 'content-id') };
}

/** Decodes a file name that wasn't encoded as required. */
function readable(node: MimeNode, charset: string | undefined): MimeNode {
  const raw = node.headers ? node.headers.build() : Buffer.alloc(0);
  // Raw bytes in another charset fail the first check. An encoded word with a wrong label is valid
  // ASCII and is noticed only by the replacement character in the decoded name.
  if (isUtf8(raw) && !String(node.filename).includes('\ufffd')) return node;
  // The decoder must be in place before `parseHeaders`, which decodes the name. A new node leaves
  // the splitter's own untouched.
  const decoded = Object.assign(new MimeNode(false), { libmime: wordDecoder });
  decoded.addHeaderChunk(Buffer.from(decoderFor([raw], charset).decode(raw)));
  decoded.parseHeaders();
  return decoded;
}

/** The header lines shown above a letter inside this one. */
export function forwardedHeaders(node: MimeNode, charset: string | undefined): LetterText {
  const header = partHeader(node, charset);
  const date = fieldDate(header);
  const people = (name: string) =>
    fieldAddresses(header, name)
      .map(({ name, address }) => (name && address ? `${name} <${address}>` : name || address))
      .join(', ');
  const lines = [
    ['От', people('from')],
    ['Дата', Number.isNaN(date.getTime()) ? '' : date.toLocaleString('ru-RU')],
    ['Тема', fieldText(header, 'subject')],
    ['Кому', people('to')],
  ].filter(([, value]) => value);
  return { kind: 'plain', text: `\n${lines.map((line) => line.join(': ')).join('\n')}\n`, saying: node };
}

export function partHeader(node: MimeNode, charset: string | undefined): LetterHeader {
  return readHeader(node.headers ? node.headers.build() : undefined, charset);
}
