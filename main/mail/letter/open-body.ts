import { once } from 'node:events';
import type { Readable, Transform } from 'node:stream';
import { setImmediate as otherWork } from 'node:timers/promises';

/** Bytes decoded before other work of the process gets its turn. */
const SLICE = 32_768;

export type ReadContent = (content: Readable) => Promise<void>;

/** The content of one part on its way to a reader, who may leave before its end. */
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
