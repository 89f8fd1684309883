/*
 * Feeds encoded bytes through a decoder to a reader that runs alongside, pausing for other work
 * and for the reader's pace.
 */
import { once } from 'node:events';
import type { Readable, Transform } from 'node:stream';
import { setImmediate as otherWork } from 'node:timers/promises';

/** Bytes to decode before other work can run. */
const SLICE = 32_768;

export type ReadContent = (content: Readable) => Promise<void>;

/** Passes the content of one part to a reader, who may stop early. */
export class OpenBody {
  readonly #decoder: Transform;
  readonly #reading: Promise<void>;
  #isRead = false;

  constructor(decoder: Transform, read: ReadContent) {
    this.#decoder = decoder;
    this.#decoder.on('error', () => {});
    this.#reading = read(this.#decoder).finally(() => {
      this.#isRead = true;
    });
    // Prevents an unhandled rejection if reading fails early; `end` still passes the error on.
    this.#reading.catch(() => {});
  }

  async write(bytes: Buffer): Promise<void> {
    for (let at = 0; at < bytes.length && !this.#isRead; at += SLICE) {
      if (at > 0) await otherWork();
      if (this.#decoder.write(bytes.subarray(at, at + SLICE))) continue;
      // A reader that stopped no longer drains the decoder, so waiting for `drain` alone could
      // hang.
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
