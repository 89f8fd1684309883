import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';

/** Three bytes make four characters of base64, so pieces of this length join without padding between them. */
const SLICE = 48 * 1024;

/** Returns a file as a blob. A request copies any other kind of body, which blocks the program for 20 MB. */
export async function blobOf(content: Buffer, encoding?: 'base64'): Promise<Blob> {
  const slices: Blob[] = [];
  for (let start = 0; start < content.length; start += SLICE) {
    const slice = content.subarray(start, start + SLICE);
    slices.push(new Blob([encoding ? slice.toString(encoding) : Buffer.from(slice)]));
    await setImmediate();
  }
  return new Blob(slices);
}

/** Returns the value as JSON, with the text of each blob in its place. */
export function jsonWithBlobs(value: object): Blob {
  const mark = randomUUID();
  const blobs: Blob[] = [];
  const json = JSON.stringify(value, (_, member) => {
    if (!(member instanceof Blob)) return member;
    blobs.push(member);
    return mark;
  });
  return new Blob(json.split(mark).flatMap((text, index) => [text, blobs[index] ?? '']));
}
