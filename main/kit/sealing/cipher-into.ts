import type { Cipheriv, Decipheriv } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';

/** Small enough for the allocator to reuse its memory. Requesting more from the system takes longer than the encryption. */
const SLICE = 64 * 1024;

/** Encrypts or decrypts `content` into `target`. Other work can run between the slices. */
export async function cipherInto(
  target: Buffer,
  start: number,
  cipher: Cipheriv | Decipheriv,
  content: Buffer,
): Promise<void> {
  for (let at = 0; at < content.length; at += SLICE) {
    target.set(cipher.update(content.subarray(at, at + SLICE)), start + at);
    await setImmediate();
  }
  cipher.final();
}
