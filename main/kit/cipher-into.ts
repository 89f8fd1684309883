import type { Cipheriv, Decipheriv } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';

/** Small enough for its memory to be used again: asking the system for more takes longer than to encrypt it. */
const SLICE = 64 * 1024;

/** Runs `content` through the cipher to its place in `target`. Between the slices other work gets its turn. */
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
