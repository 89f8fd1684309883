import { setImmediate } from 'node:timers/promises';

/** Three bytes make four characters, so pieces of this length join without padding between them. */
const SLICE = 48 * 1024;

/**
 * Bytes for the body of a request. To copy 20 MB at once would keep the whole program waiting, and a request copies
 * what it is given, except for a blob.
 */
export function blobOf(content: Buffer): Promise<Blob> {
  return inSlices(content, (slice) => new Blob([Buffer.from(slice)]));
}

export function base64BlobOf(content: Buffer): Promise<Blob> {
  return inSlices(content, (slice) => new Blob([slice.toString('base64')]));
}

async function inSlices(content: Buffer, blobOfSlice: (slice: Buffer) => Blob): Promise<Blob> {
  const slices: Blob[] = [];
  for (let start = 0; start < content.length; start += SLICE) {
    slices.push(blobOfSlice(content.subarray(start, start + SLICE)));
    await setImmediate();
  }
  return new Blob(slices);
}
