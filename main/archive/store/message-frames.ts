import { createCipheriv, createDecipheriv, type KeyObject } from 'node:crypto';
import { archiveCorrupt } from './archive-error.ts';

/**
 * A message file is a row of frames without a head: tag, then ciphertext. The nonce of a frame is its number, and no
 * other file has the same key, so a frame that was moved, cut or taken from elsewhere doesn't open.
 */
export const FRAME_BYTES = 64 * 1024;
export const TAG_BYTES = 16;
const ALGORITHM = 'aes-256-gcm';

/** An empty message is one empty frame. */
export function frameCount(size: number): number {
  return Math.max(1, Math.ceil(size / FRAME_BYTES));
}

/** The length of the file of a message. */
export function encryptedBlobBytes(size: number): number {
  return size + frameCount(size) * TAG_BYTES;
}

export function sealFrame(key: KeyObject, frame: number, messageId: string, content: Uint8Array): Buffer {
  const cipher = createCipheriv(ALGORITHM, key, nonce(frame), { authTagLength: TAG_BYTES });
  cipher.setAAD(Buffer.from(messageId));
  // This algorithm gives everything at once and nothing at the end.
  const sealed = cipher.update(content);
  cipher.final();
  return Buffer.concat([cipher.getAuthTag(), sealed]);
}

export function openFrame(key: KeyObject, frame: number, messageId: string, sealed: Buffer): Buffer {
  const decipher = createDecipheriv(ALGORITHM, key, nonce(frame), { authTagLength: TAG_BYTES });
  decipher.setAAD(Buffer.from(messageId));
  decipher.setAuthTag(sealed.subarray(0, TAG_BYTES));
  try {
    const content = decipher.update(sealed.subarray(TAG_BYTES));
    decipher.final();
    return content;
  } catch (error) {
    throw archiveCorrupt('Не удалось проверить письмо в локальном архиве.', error);
  }
}

function nonce(frame: number): Buffer {
  const bytes = Buffer.alloc(12);
  bytes.writeBigUInt64BE(BigInt(frame), 4);
  return bytes;
}
