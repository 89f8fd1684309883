/*
 * Seals values held in memory with authenticated encryption, so that a changed byte, a wrong key
 * or a different `identity` is noticed on reading. The metadata functions wrap the byte functions
 * in JSON. Failed decryption and unparsable JSON both surface as the same damaged-record error.
 */
import { createCipheriv, createDecipheriv, type KeyObject, randomBytes } from 'node:crypto';
import { archiveCorrupt, DAMAGED_RECORD } from './archive-error.ts';

const ALGORITHM = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const HEAD_BYTES = NONCE_BYTES + TAG_BYTES;

/** Encrypts a JSON value. Decryption needs the same `identity`, which reveals data copied from another row. */
export function encryptMetadata(key: KeyObject, identity: string, value: unknown): Uint8Array {
  return encryptBytes(key, identity, Buffer.from(JSON.stringify(value)));
}

export function decryptMetadata(key: KeyObject, identity: string, sealed: Uint8Array): unknown {
  const content = decryptBytes(key, identity, sealed);
  try {
    return JSON.parse(content.toString());
  } catch (error) {
    throw archiveCorrupt(DAMAGED_RECORD, error);
  }
}

/** Encrypts bytes. Decryption needs the same `identity`. */
export function encryptBytes(key: KeyObject, identity: string, bytes: Uint8Array): Uint8Array {
  // GCM loses its protection if a nonce repeats under one key, so each call draws a new one.
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(ALGORITHM, key, nonce, { authTagLength: TAG_BYTES });
  cipher.setAAD(Buffer.from(identity));
  const content = cipher.update(bytes);
  cipher.final();
  // `decryptBytes` cuts the parts in this order. GCM adds no padding, so 100 bytes become 12 + 16
  // + 100 = 128.
  return Buffer.concat([nonce, cipher.getAuthTag(), content]);
}

export function decryptBytes(key: KeyObject, identity: string, sealed: Uint8Array): Buffer {
  try {
    const nonce = sealed.subarray(0, NONCE_BYTES);
    const decipher = createDecipheriv(ALGORITHM, key, nonce, { authTagLength: TAG_BYTES });
    decipher.setAAD(Buffer.from(identity));
    decipher.setAuthTag(sealed.subarray(NONCE_BYTES, HEAD_BYTES));
    const content = decipher.update(sealed.subarray(HEAD_BYTES));
    // Checks the tag and throws on a mismatch, so `content` must not be returned before this.
    decipher.final();
    return content;
  } catch (error) {
    throw archiveCorrupt(DAMAGED_RECORD, error);
  }
}
