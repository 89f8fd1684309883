import { PassThrough } from 'node:stream';
import type { MimeNode } from '@zone-eu/mailsplit';
import { OpenBody, type ReadContent } from './open-body.ts';

/**
 * Begins with something that base64 never contains: another character, a word before a space, or a line above a footer.
 * An unusual character further on is damage.
 */
const PLAIN_LINE = /^(?:.{0,39}[^A-Za-z0-9+/=\s]|(?:[A-Z]?[a-z]+|[A-Z]+|\d+)[ \t]+\S|={3})/m;

/** The length of the part that is really base64. Everything after the first plain line is plain text. */
export function encodedLength(bytes: Buffer): number {
  const end = bytes.toString('latin1').search(PLAIN_LINE);
  return end < 0 ? bytes.length : end;
}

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
    const end = this.#isEncoded ? encodedLength(bytes) : 0;
    if (end > 0) await this.#body.write(bytes.subarray(0, end));
    this.#hasBegun ||= end > 0;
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
