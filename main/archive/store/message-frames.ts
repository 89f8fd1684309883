import { createCipheriv, createDecipheriv, type KeyObject } from 'node:crypto';
import { archiveCorrupt } from './archive-error.ts';

/**
 * A message file is a sequence of frames, each a tag and its ciphertext. The nonce is the frame's number and each
 * file has its own key, so a moved, cut or foreign frame can't be decrypted.
 */
export const FRAME_BYTES = 64 * 1024;
export const TAG_BYTES = 16;
const ALGORITHM = 'aes-256-gcm';

/** An empty message has one empty frame. */
export function frameCount(size: number): number {
  return Math.max(1, Math.ceil(size / FRAME_BYTES));
}

/** Returns the size of a message's encrypted file. */
export function encryptedBlobBytes(size: number): number {
  return size + frameCount(size) * TAG_BYTES;
}

export function sealFrame(key: KeyObject, frame: number, messageId: string, content: Uint8Array): Buffer {
  const cipher = createCipheriv(ALGORITHM, key, nonce(frame), { authTagLength: TAG_BYTES });
  cipher.setAAD(Buffer.from(messageId));
  // With this algorithm, `update` returns all of the output and `final` none.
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
