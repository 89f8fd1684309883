import { Readable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';

const SLICE = 256 * 1024;

type Sliceable<Slice> = { readonly length: number; slice(start: number, end: number): Slice };

/** The pieces of something large, between which other work of the process gets its turn. */
export async function* inSlices<Slice>(content: Sliceable<Slice>): AsyncGenerator<Slice> {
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

/** Decodes on the way. A slice holds whole groups of four characters. */
export function base64AsStream(text: string): Readable {
  async function* decoded() {
    for await (const slice of inSlices(text)) yield Buffer.from(slice, 'base64');
  }
  return Readable.from(decoded(), { objectMode: false });
}

/** Exactly what an encoder writes, without line breaks. */
export async function isBase64(value: string): Promise<boolean> {
  if (value.length % 4 !== 0) return false;
  const padding = /={0,2}$/.exec(value.slice(-2))?.[0].length ?? 0;
  for await (const slice of inSlices(value.slice(0, value.length - padding))) {
    if (/[^A-Za-z0-9+/]/.test(slice)) return false;
  }
  return true;
}
