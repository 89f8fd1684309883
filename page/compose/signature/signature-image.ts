/*
 * Brings a chosen picture under the size limit for signatures and turns bytes into Base64 text. A
 * file over the limit is decoded once and redrawn at ever smaller sizes until an encoded result
 * fits; if none does, the caller gets an error with a message for the user.
 */
import { SIGNATURE_IMAGE_MAX_BYTES } from '../../../shared/compose/signature.ts';

const LONGEST_SIDES = [480, 360, 240, 160];
const QUALITY = 0.8;
const NOT_SHRUNK = 'Не удалось уменьшить изображение.';

/** Returns the picture unchanged if it is small enough, otherwise the largest scaled version that is. */
export async function shrinkSignatureImage(file: Blob, type: string): Promise<Uint8Array<ArrayBuffer>> {
  if (file.size <= SIGNATURE_IMAGE_MAX_BYTES) return readBytes(file);
  const picture = await createImageBitmap(file).catch((cause: unknown) => {
    throw new Error(NOT_SHRUNK, { cause });
  });
  try {
    for (const longest of LONGEST_SIDES) {
      // The cap of 1 prevents enlarging: 1200×800 gives 0.4 and so 480×320, while 300×200 keeps
      // its size and is just encoded again.
      const scale = Math.min(1, longest / Math.max(picture.width, picture.height));
      // A very thin picture would round to nothing: 2000×1 at scale 0.24 has a height of 0.24,
      // which is raised to 1.
      const width = Math.max(1, Math.round(picture.width * scale));
      const height = Math.max(1, Math.round(picture.height * scale));
      const surface = new OffscreenCanvas(width, height);
      const context = surface.getContext('2d');
      if (!context) throw new Error(NOT_SHRUNK);
      context.drawImage(picture, 0, 0, width, height);
      const shrunk = await surface.convertToBlob({ type, quality: QUALITY });
      // A browser that can't write this type returns another one.
      if (shrunk.type === type && shrunk.size <= SIGNATURE_IMAGE_MAX_BYTES) return readBytes(shrunk);
    }
  } finally {
    // Frees the decoded bitmap on the early return as well as after an error.
    picture.close();
  }
  throw new Error('Не удалось уменьшить изображение до 48 КБ. Выберите другой файл.');
}

const readBytes = async (file: Blob) => new Uint8Array(await file.arrayBuffer());

export function encodeBase64(bytes: Uint8Array): string {
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
}
