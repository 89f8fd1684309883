import { Readable } from 'node:stream';
import type { MimeNode, SplitterChunk } from '@zone-eu/mailsplit';
import type { LetterText } from './letter-text.ts';

const MAX_BYTES = 256 * 1024;
/** The end of an overlong field is not read, and without its boundary the part would be divided endlessly. */
const MAX_TYPE_LENGTH = 100;
const DELIMITER = /^--(\S.{0,200}?)[ \t]*\r?\n(?=[\w-]+:)/m;

type ParseMail = (source: Readable) => Promise<{ text: string; html: string | undefined }>;

/** Finds parts with another boundary than the letter declares. This is common in bounces that quote half a letter. */
export class UndividedPart {
  readonly #node: MimeNode;
  readonly #bytes: Buffer[] = [];
  #room = MAX_BYTES;

  constructor(node: MimeNode) {
    this.#node = node;
  }

  isParentOf(node: MimeNode): boolean {
    return node.parentNode === this.#node;
  }

  add(chunk: SplitterChunk): void {
    if (chunk.type !== 'data' || chunk.node !== this.#node || this.#room === 0) return;
    const bytes = chunk.value.subarray(0, this.#room);
    this.#room -= bytes.length;
    this.#bytes.push(bytes);
  }

  /** Only the text is used, because the beginning of an attachment would pass for the whole file. */
  async text(parse: ParseMail): Promise<LetterText> {
    const content = Buffer.concat(this.#bytes);
    const [, boundary] = DELIMITER.exec(content.toString('latin1')) ?? [];
    const type = boundary
      ? `${String(this.#node.contentType).slice(0, MAX_TYPE_LENGTH)}; boundary="${boundary.replace(/["\\]/g, '\\$&')}"`
      : 'text/plain';
    const header = Buffer.from(`Content-Type: ${type}\r\n\r\n`, 'latin1');
    const { text, html } = await parse(Readable.from([header, content], { objectMode: false }));
    return { kind: html ? 'html' : 'plain', text: html ?? text, saying: this.#node };
  }
}
