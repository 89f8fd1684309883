import { type CipherKey, createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { cipherInto } from './cipher-into.ts';
import { secretBytes } from './secret-bytes.ts';

const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** The size that sealing adds. */
export const SEAL_BYTES = NONCE_BYTES + TAG_BYTES;

/** Returns nonce, tag and encrypted content. It can be opened only with the same `purpose`. */
export async function sealBytes(content: Buffer, key: CipherKey, purpose: string | Buffer): Promise<Buffer> {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(purpose));
  const sealed = Buffer.allocUnsafe(SEAL_BYTES + content.length);
  await cipherInto(sealed, SEAL_BYTES, cipher, content);
  sealed.set(nonce);
  sealed.set(cipher.getAuthTag(), NONCE_BYTES);
  return sealed;
}

/** Use the result with `using`, which clears the bytes. */
export async function openSealedBytes(
  sealed: Buffer,
  key: CipherKey,
  purpose: string | Buffer,
): Promise<Buffer & Disposable> {
  if (sealed.length < SEAL_BYTES) throw new Error('The sealed content is cut off');
  const decipher = createDecipheriv(CIPHER, key, sealed.subarray(0, NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAAD(Buffer.from(purpose)).setAuthTag(sealTag(sealed));
  const content = secretBytes(Buffer.allocUnsafe(sealed.length - SEAL_BYTES));
  try {
    await cipherInto(content, 0, decipher, sealed.subarray(SEAL_BYTES));
    return content;
  } catch (error) {
    content.fill(0);
    throw error;
  }
}

/** The tag is different for everything that was ever sealed. */
export const sealTag = (sealed: Buffer): Buffer => sealed.subarray(NONCE_BYTES, SEAL_BYTES);
