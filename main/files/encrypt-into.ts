import type { Cipheriv } from 'node:crypto';

const SLICE = 65_536;

/**
 * Encrypts `content` to its place in `target`. In slices, whose memory is soon used again: asking the system for as
 * much memory once more takes longer than to encrypt it.
 */
export function encryptInto(target: Buffer, start: number, cipher: Cipheriv, content: Buffer): void {
  for (let at = 0; at < content.length; at += SLICE) {
    target.set(cipher.update(content.subarray(at, at + SLICE)), start + at);
  }
  cipher.final();
}
