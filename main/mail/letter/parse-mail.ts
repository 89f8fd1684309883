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
import { attachmentHeaders, forwardedHeaders, partHeader } from './part-headers.ts';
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
  from: MailAddress;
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
 * Only the text, for whoever reads thousands of letters. When it changes for letters that are stored already, searches
 * miss them unless `WORDS_VERSION` is raised.
 */
export async function readArchivedText(source: LetterSource): Promise<string> {
  return plainText((await readParts(source)).texts);
}

/**
 * Without a taker of attachments it leaves out whatever the plain text of the letter doesn't need.
 *
 * It stands on the splitter of `mailparser`, not on the parser itself, which holds up the process for seconds over a
 * text of 30 MiB.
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

/** What a letter consists of, as the splitter hands it over: each part, then its content. */
class LetterParts {
  readonly texts: LetterText[] = [];
  root: MimeNode | undefined;
  /** Of the first text, for what isn't encoded elsewhere. */
  charset: string | undefined;
  readonly #onAttachment: TakeAttachment | undefined;
  #attachmentCount = 0;
  #textRoom = MAX_TEXT_BYTES;
  readonly #depths = new WeakMap<MimeNode, number>();
  /** Those who read the part whose content comes now. */
  #bodies: (OpenBody | Base64Text)[] = [];
  /** The last part that should have parts of its own, while none of them was found. */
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

  /** Whoever reads an attachment would wait for its end for ever. */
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

  /** A text that has a name is shown, and can be saved under it. */
  #openBodies(node: MimeNode): (OpenBody | Base64Text)[] {
    // The third form of an interactive newsletter says nothing new.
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
