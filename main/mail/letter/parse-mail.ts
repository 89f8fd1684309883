import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { MimeNode, Splitter, SplitterChunk } from '@zone-eu/mailsplit';
import type { MailAddress } from '../../../shared/mail/message.ts';
import { messageIds } from '../../../shared/mail/thread-links.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { Base64Text } from './base64-text.ts';
import { fieldAddresses, fieldValue, readHeader, senderOf } from './letter-header.ts';
import { LetterSplitter } from './letter-splitter.ts';
import { decodeText, isSaidPlainly, joinedHtml, type LetterText, plainText } from './letter-text.ts';
import { libmime } from './libmime.ts';
import { OpenBody } from './open-body.ts';
import { attachmentHeaders, forwardedHeaders, type LetterAttachment, partHeader } from './part-headers.ts';
import { holdsParts, isText, TextSplitter, typeOf } from './text-splitter.ts';
import { UndividedPart } from './undivided-part.ts';
import { isUuencoded, UuDecoder } from './uuencoded.ts';

/** Enough for the longest text that is shown, in Cyrillic. All texts of a letter share it. */
const MAX_TEXT_BYTES = 4_000_000;
/** More than any sender intends, but some programs produce such letters. */
const LIMITS = { maxHeadSize: 8 * 1024 * 1024, maxChildNodes: 10_000 };
/** The time and memory for nested parts grow with the square of their depth. */
const MAX_DEPTH = 100;

type ParsedLetter = {
  text: string;
  /** Undefined if the letter has only plain text. */
  html: string | undefined;
  from: MailAddress;
  to: MailAddress[];
  cc: MailAddress[];
  replyTo: MailAddress[];
  inReplyTo: string;
  references: string[];
};

type TakeAttachment = (attachment: LetterAttachment) => Promise<void>;
/** A raw letter, as a stream or in memory. */
type LetterSource = Readable | Uint8Array;

/** Reads a raw letter piece by piece and passes on its attachments one after another. */
export async function parseMail(
  source: LetterSource,
  onAttachment: TakeAttachment = async () => {},
): Promise<ParsedLetter> {
  const { texts, root, charset } = await readParts(source, onAttachment);
  const header = root ? partHeader(root, charset) : readHeader(undefined);
  return {
    text: await plainText(texts),
    html: await joinedHtml(texts),
    from: senderOf(header),
    to: fieldAddresses(header, 'to'),
    cc: fieldAddresses(header, 'cc'),
    replyTo: fieldAddresses(header, 'reply-to').filter(({ address }) => address !== ''),
    inReplyTo: messageIds(fieldValue(header, 'in-reply-to')).join(' '),
    references: messageIds(fieldValue(header, 'references')),
  };
}

/**
 * Reads only the text, for the archive's search. If the result changes for stored letters, raise `WORDS_VERSION`, or
 * searches miss them.
 */
export async function readArchivedText(source: LetterSource): Promise<string> {
  return plainText((await readParts(source)).texts);
}

/**
 * Without `onAttachment`, everything that the plain text doesn't need is skipped. This uses the splitter of
 * `mailparser` instead of its parser, which blocks the process for seconds with a text of 30 MiB.
 */
async function readParts(source: LetterSource, onAttachment?: TakeAttachment): Promise<LetterParts> {
  const parts = new LetterParts(onAttachment);
  const splitter = new (onAttachment ? LetterSplitter : TextSplitter)(LIMITS);
  await split(source, splitter, async (chunks) => {
    try {
      for await (const chunk of chunks) await parts.take(chunk);
      await parts.end();
    } catch (error) {
      parts.abort(error);
      throw error;
    }
  }).catch((cause: unknown) => {
    if (errorCode(cause) !== 'EMAXLEN') throw cause;
    throw tooManyParts(cause);
  });
  return parts;
}

/** Collects the parts of a letter from the splitter, which delivers each part and then its content. */
class LetterParts {
  readonly texts: LetterText[] = [];
  root: MimeNode | undefined;
  /** The charset of the first text, for fields without a charset. */
  charset: string | undefined;
  readonly #onAttachment: TakeAttachment | undefined;
  #attachmentCount = 0;
  #textRoom = MAX_TEXT_BYTES;
  readonly #depths = new WeakMap<MimeNode, number>();
  #bodies: (OpenBody | Base64Text)[] = [];
  /** A part declared as multipart in which no parts were found. */
  #undivided: UndividedPart | undefined;

  constructor(onAttachment: TakeAttachment | undefined) {
    this.#onAttachment = onAttachment;
  }

  async take(chunk: SplitterChunk): Promise<void> {
    if (chunk.type === 'body') await Promise.all(this.#bodies.map((body) => body.write(chunk.value)));
    this.#undivided?.add(chunk);
    if (chunk.type === 'node') await this.#begin(chunk);
  }

  async end(): Promise<void> {
    await this.#endBodies();
    if (this.#undivided) this.texts.push(await this.#undivided.text(parseMail));
  }

  /** Otherwise a reader of an attachment would wait forever. */
  abort(error: unknown): void {
    for (const body of this.#bodies) body.abort(error);
  }

  async #begin(node: MimeNode): Promise<void> {
    if (this.#undivided && !this.#undivided.isParentOf(node)) {
      this.texts.push(await this.#undivided.text(parseMail));
    }
    this.#undivided = node.multipart ? new UndividedPart(node) : undefined;
    await this.#endBodies();
    this.root ??= node;
    const container = node.parentNode || undefined;
    const depth = container ? (this.#depths.get(container) ?? 0) + 1 : 0;
    if (depth > MAX_DEPTH) throw tooManyParts();
    this.#depths.set(node, depth);
    if (container?.messageNode) this.texts.push(forwardedHeaders(node, this.charset));
    this.#bodies = this.#openBodies(node);
  }

  async #endBodies(): Promise<void> {
    await Promise.all(this.#bodies.map((body) => body.end()));
  }

  /** A text with a file name is both shown and offered as a file. */
  #openBodies(node: MimeNode): (OpenBody | Base64Text)[] {
    // The AMP version of a newsletter repeats its content.
    if (holdsParts(node) || typeOf(node) === 'text/x-amp-html') return [];
    const onAttachment = this.#onAttachment;
    const opened: (OpenBody | Base64Text)[] = [];
    if (isText(node)) {
      const isNeeded =
        onAttachment || typeOf(node) !== 'text/html' || !isSaidPlainly(this.texts, sayingOf(node));
      if (isNeeded) opened.push(this.#openText(node));
      if (!node.filename) return opened;
    }
    if (!onAttachment) return opened;
    const attachment = { index: this.#attachmentCount, ...attachmentHeaders(node, this.charset) };
    this.#attachmentCount += 1;
    return [...opened, new OpenBody(decoderOf(node), (content) => onAttachment({ ...attachment, content }))];
  }

  #openText(node: MimeNode): OpenBody | Base64Text {
    const read = (content: Readable) => this.#addText(node, content);
    if (node.encoding !== 'base64') return new OpenBody(decoderOf(node), read);
    return new Base64Text(node, read, (content) => this.#addText(node, content, true));
  }

  async #addText(node: MimeNode, content: Readable, isFooter = false): Promise<void> {
    this.charset ??= node.charset || undefined;
    const bytes = await readStart(content, this.#textRoom);
    for (const { length } of bytes) this.#textRoom -= length;
    const text = await letterText(node, bytes);
    this.texts.push(isFooter ? { kind: 'plain', text: text.text, saying: content } : text);
  }
}

const tooManyParts = (cause?: unknown) =>
  new UserError('Не удалось разобрать письмо: в нём слишком много частей.', { cause });

async function split(
  source: LetterSource,
  splitter: Splitter,
  read: (chunks: AsyncIterable<SplitterChunk>) => Promise<void>,
): Promise<void> {
  if (!(source instanceof Uint8Array)) return pipeline(source, splitter, read);
  // For a short letter, creating a pipeline would take longer than reading it.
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

/** The outermost part whose alternatives include this one, or the part itself. */
function sayingOf(node: MimeNode): MimeNode {
  let found = node;
  for (let parent = node.parentNode; parent; parent = parent.parentNode) {
    if (parent.multipart === 'alternative') found = parent;
  }
  return found;
}
