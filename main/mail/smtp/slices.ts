import { Readable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';

const SLICE = 256 * 1024;

type Sliceable<Slice> = { readonly length: number; slice(start: number, end: number): Slice };

/** Yields large content in slices. Other work of the process can run between them. */
async function* inSlices<Slice>(content: Sliceable<Slice>): AsyncGenerator<Slice> {
  for (let start = 0; start < content.length; start += SLICE) {
    yield content.slice(start, start + SLICE);
    await setImmediate();
  }
}

export function bytesAsStream(bytes: Buffer): Readable {
  return Readable.from(inSlices({ length: bytes.length, slice: bytes.subarray.bind(bytes) }), {
    objectMode: false,
  });
}
