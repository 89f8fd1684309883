import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as otherWork } from 'node:timers/promises';
import { type MimeNode, Splitter, type SplitterChunk } from '@zone-eu/mailsplit';
import libmime from 'libmime';
import { parseAddressHeader } from 'mailparser';
import type { MailAddress } from '../../../shared/mail/message.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { addresses } from '../imap/imap-values.ts';
import { messageIds } from '../thread-headers.ts';
import { decodeText, joinTexts, type LetterText } from './letter-text.ts';

/** Room for the longest text that is shown, in Cyrillic. All texts of a letter share it. */
const MAX_TEXT_BYTES = 4_000_000;
/** Bytes decoded before other work of the process gets its turn. */
const SLICE = 32_768;
const TEXT_TYPES = ['text/plain', 'text/html', 'message/delivery-status'];

type ParsedLetter = {
  text: string;
  /** Absent when the letter has only plain text. */
  html: string | undefined;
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

/**
 * Reads a raw letter piece by piece and hands over its attachments one after another. It stands on the splitter of
 * `mailparser`, not on the parser itself, which holds up the process for seconds over a text of 30 MiB.
 */
export async function parseLetter(
  source: Readable,
  onAttachment: (attachment: LetterAttachment) => Promise<void> = async () => {},
): Promise<ParsedLetter> {
  /** Decoded while the rest of the letter is being read. */
  const texts: (LetterText | Promise<LetterText>)[] = [];
  let root: MimeNode | undefined;
  let attachmentCount = 0;
  let body: OpenBody | undefined;
  let textRoom = MAX_TEXT_BYTES;

  async function addText(node: MimeNode, content: Readable): Promise<void> {
    const bytes = await readStart(content, textRoom);
    for (const { length } of bytes) textRoom -= length;
    texts.push(letterText(node, bytes));
  }

  function openBody(node: MimeNode): OpenBody | undefined {
    if (node.multipart || node.messageNode) return undefined;
    if (isText(node)) return new OpenBody(node, (content) => addText(node, content));
    const attachment = { index: attachmentCount, ...attachmentHeaders(node) };
    attachmentCount += 1;
    return new OpenBody(node, (content) => onAttachment({ ...attachment, content }));
  }

  await pipeline(source, new Splitter(), async (chunks: AsyncIterable<SplitterChunk>) => {
    try {
      for await (const chunk of chunks) {
        if (chunk.type === 'body') await body?.write(chunk.value);
        if (chunk.type !== 'node') continue;
        await body?.end();
        root ??= chunk;
        const container = chunk.parentNode || undefined;
        if (container?.messageNode) texts.push(forwardedHeaders(chunk));
        body = openBody(chunk);
      }
      await body?.end();
    } catch (error) {
      // Whoever reads the attachment would wait for its end for ever.
      body?.abort(error);
      throw error;
    }
  }).catch((cause: unknown) => {
    if (errorCode(cause) !== 'EMAXLEN') throw cause;
    throw new UserError('Не удалось разобрать письмо: в нём слишком много частей.', { cause });
  });

  return {
    ...(await joinTexts(await Promise.all(texts))),
    replyTo: addresses(parseAddressHeader(header(root, 'Reply-To')).value),
    inReplyTo: messageIds(header(root, 'In-Reply-To')).join(' '),
    references: messageIds(header(root, 'References')),
  };
}

/** The content of one part on its way to a reader, who may leave before its end. */
class OpenBody {
  readonly #decoder;
  readonly #reading: Promise<void>;
  #isRead = false;

  constructor(node: MimeNode, read: (content: Readable) => Promise<void>) {
    this.#decoder = node.getDecoder();
    this.#decoder.on('error', () => {});
    this.#reading = read(this.#decoder).finally(() => {
      this.#isRead = true;
    });
    this.#reading.catch(() => {});
  }

  async write(bytes: Buffer): Promise<void> {
    for (let at = 0; at < bytes.length && !this.#isRead; at += SLICE) {
      if (at > 0) await otherWork();
      if (this.#decoder.write(bytes.subarray(at, at + SLICE))) continue;
      await Promise.race([once(this.#decoder, 'drain'), this.#reading]);
    }
  }

  async end(): Promise<void> {
    this.#decoder.end();
    await this.#reading;
  }

  abort(error: unknown): void {
    this.#decoder.destroy(error instanceof Error ? error : undefined);
  }
}

function isText({ contentType, disposition }: MimeNode): boolean {
  return TEXT_TYPES.includes(contentType || '') && (!disposition || disposition === 'inline');
}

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
    kind: node.contentType === 'text/html' ? 'html' : 'plain',
    text: node.flowed ? libmime.decodeFlowed(text, node.delSp) : text,
    saying: outermostAlternative(node) ?? node,
  };
}

function outermostAlternative(node: MimeNode): MimeNode | undefined {
  let found: MimeNode | undefined;
  for (let parent = node.parentNode; parent; parent = parent.parentNode) {
    if (parent.multipart === 'alternative') found = parent;
  }
  return found;
}

function attachmentHeaders(node: MimeNode): Omit<LetterAttachment, 'index' | 'content'> {
  const filename = node.filename || undefined;
  const named = node.contentType || 'application/octet-stream';
  const contentType =
    named === 'application/octet-stream' && filename ? libmime.detectMimeType(filename) : named;
  return { filename, contentType, contentId: header(node, 'Content-ID') };
}

/** What stands above a letter that is shown inside this one. */
function forwardedHeaders(node: MimeNode): LetterText {
  const date = new Date(header(node, 'Date'));
  const lines = [
    ['От', parseAddressHeader(header(node, 'From')).text],
    ['Дата', Number.isNaN(date.getTime()) ? '' : date.toLocaleString('ru-RU')],
    ['Тема', libmime.decodeWords(header(node, 'Subject'))],
    ['Кому', parseAddressHeader(header(node, 'To')).text],
  ].filter(([, value]) => value);
  return { kind: 'plain', text: `\n${lines.map((line) => line.join(': ')).join('\n')}\n`, saying: node };
}

function header(node: MimeNode | undefined, name: string): string {
  return node?.headers ? node.headers.getFirst(name) : '';
}
