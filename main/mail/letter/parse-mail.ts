import { isUtf8 } from 'node:buffer';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { MimeNode, type Splitter, type SplitterChunk } from '@zone-eu/mailsplit';
import type { MailAddress } from '../../../shared/mail/message.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { messageIds } from '../thread-headers.ts';
import { Base64Text } from './base64-text.ts';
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
import { LetterSplitter } from './letter-splitter.ts';
import { decodeText, isSaidPlainly, joinedHtml, type LetterText, plainText } from './letter-text.ts';
import { libmime } from './libmime.ts';
import { OpenBody } from './open-body.ts';
import { holdsParts, isText, TextSplitter, typeOf } from './text-splitter.ts';
import { UndividedPart } from './undivided-part.ts';
import { isUuencoded, UuDecoder } from './uuencoded.ts';

/** Room for the longest text that is shown, in Cyrillic. All texts of a letter share it. */
const MAX_TEXT_BYTES = 4_000_000;
/** Beyond what senders mean by a letter, but some programs make such ones. */
const LIMITS = { maxHeadSize: 8 * 1024 * 1024, maxChildNodes: 10_000 };
/** The time and the memory that parts inside parts take grow with the square of their depth. */
const MAX_DEPTH = 100;

type ParsedLetter = {
  text: string;
  /** Absent when the letter has only plain text. */
  html: string | undefined;
  to: MailAddress[];
  cc: MailAddress[];
  replyTo: MailAddress[];
  inReplyTo: string;
  references: string[];
};

/** An attachment while the letter is being read. What is left of its content afterwards is dropped. */
export type LetterAttachment = {
  /** Its place among the attachments, the same in every reading of the letter. */
  index: number;
  filename: string | undefined;
  contentType: string;
  contentId: string;
  content: Readable;
};

type TakeAttachment = (attachment: LetterAttachment) => Promise<void>;
/** A raw letter, on its way or held in memory. */
type LetterSource = Readable | Uint8Array;

/** Reads a raw letter piece by piece and hands over its attachments one after another. */
export async function parseMail(
  source: LetterSource,
  onAttachment: TakeAttachment = async () => {},
): Promise<ParsedLetter> {
  const { texts, root, charset } = await readParts(source, onAttachment);
  const header = root ? letterHeader(root, charset) : readHeader(undefined);
  return {
    text: await plainText(texts),
    html: joinedHtml(texts),
    to: fieldAddresses(header, 'to'),
    cc: fieldAddresses(header, 'cc'),
    replyTo: fieldAddresses(header, 'reply-to'),
    inReplyTo: messageIds(fieldValue(header, 'in-reply-to')).join(' '),
    references: messageIds(fieldValue(header, 'references')),
  };
}

/**
 * Only the text, for whoever reads thousands of letters. When it changes for letters that are stored already, searches
 * miss them unless `WORDS_VERSION` is raised.
 */
export async function readArchivedText(source: LetterSource): Promise<string> {
  return plainText((await readParts(source)).texts);
}

type LetterParts = {
  texts: LetterText[];
  root: MimeNode | undefined;
  /** Of the first text, for what isn't encoded elsewhere. */
  charset: string | undefined;
};

/**
 * Without a taker of attachments it leaves out whatever the plain text of the letter doesn't need.
 *
 * It stands on the splitter of `mailparser`, not on the parser itself, which holds up the process for seconds over a
 * text of 30 MiB.
 */
async function readParts(source: LetterSource, onAttachment?: TakeAttachment): Promise<LetterParts> {
  const texts: LetterText[] = [];
  let root: MimeNode | undefined;
  let attachmentCount = 0;
  let bodies: (OpenBody | Base64Text)[] = [];
  const endBodies = () => Promise.all(bodies.map((body) => body.end()));
  let charset: string | undefined;
  let textRoom = MAX_TEXT_BYTES;
  const depths = new WeakMap<MimeNode, number>();
  /** The last part that should have parts of its own, while none of them was found. */
  let undivided: UndividedPart | undefined;

  async function addText(node: MimeNode, content: Readable, isFooter = false): Promise<void> {
    charset ??= node.charset || undefined;
    const bytes = await readStart(content, textRoom);
    for (const { length } of bytes) textRoom -= length;
    const text = await letterText(node, bytes);
    texts.push(isFooter ? { kind: 'plain', text: text.text, saying: content } : text);
  }

  function openText(node: MimeNode): OpenBody | Base64Text {
    const read = (content: Readable) => addText(node, content);
    if (node.encoding !== 'base64') return new OpenBody(decoderOf(node), read);
    return new Base64Text(node, read, (content) => addText(node, content, true));
  }

  /** A text that has a name is shown, and can be saved under it. */
  function openBodies(node: MimeNode): (OpenBody | Base64Text)[] {
    // The third form of an interactive newsletter says nothing new.
    if (holdsParts(node) || typeOf(node) === 'text/x-amp-html') return [];
    const opened: (OpenBody | Base64Text)[] = [];
    if (isText(node)) {
      const isNeeded = onAttachment || typeOf(node) !== 'text/html' || !isSaidPlainly(texts, sayingOf(node));
      if (isNeeded) opened.push(openText(node));
      if (!node.filename) return opened;
    }
    if (!onAttachment) return opened;
    const attachment = { index: attachmentCount, ...attachmentHeaders(node, charset) };
    attachmentCount += 1;
    return [...opened, new OpenBody(decoderOf(node), (content) => onAttachment({ ...attachment, content }))];
  }

  const splitter = new (onAttachment ? LetterSplitter : TextSplitter)(LIMITS);
  await split(source, splitter, async (chunks) => {
    try {
      for await (const chunk of chunks) {
        if (chunk.type === 'body') await Promise.all(bodies.map((body) => body.write(chunk.value)));
        undivided?.add(chunk);
        if (chunk.type !== 'node') continue;
        if (undivided && !undivided.isParentOf(chunk)) texts.push(await undivided.text(parseMail));
        undivided = chunk.multipart ? new UndividedPart(chunk) : undefined;
        await endBodies();
        root ??= chunk;
        const container = chunk.parentNode || undefined;
        const depth = container ? (depths.get(container) ?? 0) + 1 : 0;
        if (depth > MAX_DEPTH) throw tooManyParts();
        depths.set(chunk, depth);
        if (container?.messageNode) texts.push(forwardedHeaders(chunk, letterHeader(chunk, charset)));
        bodies = openBodies(chunk);
      }
      await endBodies();
      if (undivided) texts.push(await undivided.text(parseMail));
    } catch (error) {
      // Whoever reads the attachment would wait for its end for ever.
      for (const body of bodies) body.abort(error);
      throw error;
    }
  }).catch((cause: unknown) => {
    if (errorCode(cause) !== 'EMAXLEN') throw cause;
    throw tooManyParts(cause);
  });

  return { texts, root, charset };
}

const tooManyParts = (cause?: unknown) =>
  new UserError('Не удалось разобрать письмо: в нём слишком много частей.', { cause });

async function split(
  source: LetterSource,
  splitter: Splitter,
  read: (chunks: AsyncIterable<SplitterChunk>) => Promise<void>,
): Promise<void> {
  if (!(source instanceof Uint8Array)) return pipeline(source, splitter, read);
  // A pipeline takes longer than all of a short letter.
  splitter.end(source);
  return read(splitter);
}

const decoderOf = (node: MimeNode) => (isUuencoded(node.encoding) ? new UuDecoder() : node.getDecoder());

async function readStart(content: Readable, limit: number): Promise<Buffer[]> {
  const chunks: Buffer[] = [];
  let room = limit;
  for await (const chunk of content) {
    chunks.push(chunk.subarray(0, room));
    room -= chunk.length;
    if (room <= 0) break;
  }
  return chunks;
}

async function letterText(node: MimeNode, bytes: readonly Buffer[]): Promise<LetterText> {
  const text = await decodeText(bytes, node.charset);
  return {
    kind: typeOf(node) === 'text/html' ? 'html' : 'plain',
    text: node.flowed ? libmime.decodeFlowed(text, node.delSp) : text,
    saying: sayingOf(node),
  };
}

/** The outermost part whose parts all say the same, or the part itself. */
function sayingOf(node: MimeNode): MimeNode {
  let found = node;
  for (let parent = node.parentNode; parent; parent = parent.parentNode) {
    if (parent.multipart === 'alternative') found = parent;
  }
  return found;
}

function attachmentHeaders(
  node: MimeNode,
  charset: string | undefined,
): Omit<LetterAttachment, 'index' | 'content'> {
  const filename = readable(node, charset).filename || undefined;
  const named = typeOf(node) || 'application/octet-stream';
  const contentType =
    named === 'application/octet-stream' && filename ? libmime.detectMimeType(filename) : named;
  return { filename, contentType, contentId: fieldValue(letterHeader(node, charset), 'content-id') };
}

/** The same part with a file name that can be read, whatever charset its sender wrote it in. */
function readable(node: MimeNode, charset: string | undefined): MimeNode {
  const raw = node.headers ? node.headers.build() : Buffer.alloc(0);
  if (isUtf8(raw) && !String(node.filename).includes('\ufffd')) return node;
  const decoded = Object.assign(new MimeNode(false), { libmime: wordDecoder });
  decoded.addHeaderChunk(Buffer.from(decoderFor([raw], charset).decode(raw)));
  decoded.parseHeaders();
  return decoded;
}

/** What stands above a letter that is shown inside this one. */
function forwardedHeaders(node: MimeNode, header: LetterHeader): LetterText {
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

function letterHeader(node: MimeNode, charset: string | undefined): LetterHeader {
  return readHeader(node.headers ? node.headers.build() : undefined, charset);
}
