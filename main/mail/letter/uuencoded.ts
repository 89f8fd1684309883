/*
 * Decodes uuencoded attachments as they stream through. Chunks are cut into lines, and an
 * unfinished line waits for the next chunk or the flush. The first line that isn't blank decides
 * whether the content is decoded or passed on, and a line of zero length ends the decoding.
 */
import { Transform, type TransformCallback } from 'node:stream';

const NAMES = new Set(['x-uuencode', 'uuencode', 'x-uue', 'uue']);
/** No encoded line is this long. */
const MAX_LINE = 1_000;
const BEGIN = /^begin [0-7]{3,4}\b/;

export const isUuencoded = (encoding: string | false) => NAMES.has(String(encoding).trim());

/** Decodes uuencoded files from old programs. Content without a "begin" line passes unchanged. */
export class UuDecoder extends Transform {
  /**
   * Moves from "before" to "inside" or "plain", and from "inside" to "over"; it never goes back.
   */
  #state: 'before' | 'inside' | 'plain' | 'over' = 'before';
  /** The beginning of an unfinished line. */
  #rest: Buffer = Buffer.alloc(0);

  override _transform(chunk: Buffer, _encoding: BufferEncoding, callback: TransformCallback): void {
    const bytes = Buffer.concat([this.#rest, chunk]);
    const decoded: Buffer[] = [];
    let start = 0;
    for (let end = bytes.indexOf('\n'); end >= 0; end = bytes.indexOf('\n', start)) {
      decoded.push(this.#read(bytes.subarray(start, end + 1)));
      start = end + 1;
    }
    this.#rest = bytes.subarray(start);
    // Without this, content lacking line breaks would pile up in memory and be copied again with
    // each chunk.
    if (this.#rest.length > MAX_LINE) {
      decoded.push(this.#read(this.#rest));
      this.#rest = Buffer.alloc(0);
    }
    callback(null, Buffer.concat(decoded));
  }

  override _flush(callback: TransformCallback): void {
    callback(null, this.#read(this.#rest));
  }

  #read(line: Buffer): Buffer {
    const isBlank = line.toString('latin1').trim() === '';
    if (this.#state === 'before' && !isBlank) {
      this.#state = BEGIN.test(line.toString('latin1')) ? 'inside' : 'plain';
      if (this.#state === 'inside') return Buffer.alloc(0);
    }
    if (this.#state === 'plain') return line;
    if (this.#state !== 'inside' || isBlank) return Buffer.alloc(0);
    const content = decodeLine(line);
    // The "end" line follows the zero-length line. It has to be ignored from here on, because its
    // "e" would count as a length of 5.
    if (content.length === 0) this.#state = 'over';
    return content;
  }
}

/** The first character gives the number of bytes; four characters encode three bytes. */
function decodeLine(line: Buffer): Buffer {
  // The mask makes both the space and the grave accent zero; encoders use either.
  const bits = (at: number) => ((line[at] ?? 0x20) - 0x20) & 0x3f;
  // Rounded up to whole groups of three, then cut to the true length: "$" means 4 bytes, so 6 are
  // decoded and 4 returned. The line "#0V%T" gives the 3 bytes of "Cat".
  const decoded = Buffer.alloc(Math.ceil(bits(0) / 3) * 3);
  for (let to = 0, from = 1; to < decoded.length; to += 3, from += 4) {
    const group = (bits(from) << 18) | (bits(from + 1) << 12) | (bits(from + 2) << 6) | bits(from + 3);
    decoded.writeUIntBE(group, to, 3);
  }
  return decoded.subarray(0, bits(0));
}
