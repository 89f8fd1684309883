import { isUtf8 } from 'node:buffer';
import { PassThrough } from 'node:stream';
import { setImmediate as otherWork } from 'node:timers/promises';
import type { MimeNode } from '@zone-eu/mailsplit';
import { OpenBody, type ReadContent } from './open-body.ts';

/** Plain text is recognisable this early in a line. An unusual character further on is damage. */
const JUDGED_LENGTH = 40;
/** Things that base64 never contains: other characters, a word before a space, a line above a footer. */
const IS_WRITTEN = /[^A-Za-z0-9+/=\s]|^\s*(?:[A-Z]?[a-z]+|[A-Z]+|\d+)[ \t]+\S|^\s*={3}/;
const IS_UNUSUAL = /[^A-Za-z0-9+/=\r\n]/;
const BYTES_WITHOUT_PAUSE = 32_768;
const LINE_END = 0x0a;

/**
 * A text declared as base64. Mailing lists append a plain footer, and some programs declare the encoding without using it.
 */
export class Base64Text {
  readonly #readFooter: ReadContent;
  readonly #readText: ReadContent;
  #body: OpenBody;
  #isEncoded = true;
  #hasBegun = false;

  constructor(node: MimeNode, readText: ReadContent, readFooter: ReadContent) {
    this.#readText = readText;
    this.#readFooter = readFooter;
    this.#body = new OpenBody(node.getDecoder(), readText);
  }

  /** Expects whole lines, as the splitter delivers them. */
  async write(bytes: Buffer): Promise<void> {
    const end = this.#isEncoded ? await encodedLength(bytes, this.#hasBegun) : 0;
    if (end > 0) await this.#body.write(bytes.subarray(0, end));
    this.#hasBegun ||= hasCharacters(bytes.subarray(0, end));
    if (end === bytes.length) return;
    if (this.#isEncoded) {
      this.#isEncoded = false;
      await this.#body.end();
      this.#body = new OpenBody(new PassThrough(), this.#hasBegun ? this.#readFooter : this.#readText);
    }
    await this.#body.write(bytes.subarray(end));
  }

  end(): Promise<void> {
    return this.#body.end();
  }

  abort(error: unknown): void {
    this.#body.abort(error);
  }
}

/** The length of the part that is really base64. Everything after the first plain line is plain text. */
export async function encodedLength(bytes: Buffer, hasBegun = false): Promise<number> {
  let isFirst = !hasBegun;
  // Most texts are entirely base64. Checking that takes a third of the time of examining each line.
  const isShort = bytes.length <= BYTES_WITHOUT_PAUSE;
  const isUsual = isShort && !IS_UNUSUAL.test(bytes.toString('latin1'));
  let pause = BYTES_WITHOUT_PAUSE;
  for (let start = 0; start < bytes.length && (isFirst || !isUsual); ) {
    const lineEnd = bytes.indexOf(LINE_END, start);
    const next = lineEnd < 0 ? bytes.length : lineEnd + 1;
    const line = bytes.toString('latin1', start, Math.min(next, start + JUDGED_LENGTH));
    if (IS_WRITTEN.test(line) || (isFirst && isWord(line))) return start;
    isFirst &&= line.trim() === '';
    start = next;
    if (start < pause) continue;
    pause = start + BYTES_WITHOUT_PAUSE;
    await otherWork();
  }
  return bytes.length;
}

/** A short greeting or code. Base64 would be padded to a multiple of four characters. */
function isWord(line: string): boolean {
  const word = line.trim();
  const isFilledUp = word.length % 4 === 0 || word.endsWith('=');
  return !isFilledUp && line.length < JUDGED_LENGTH && !isUtf8(Buffer.from(word, 'base64'));
}

const hasCharacters = (bytes: Buffer) => bytes.some((byte) => byte > 0x20);
