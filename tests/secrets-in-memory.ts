/*
 * Implements the secret store with AES-256-GCM in memory. A sealed buffer holds the 12-byte IV,
 * the 16-byte tag and then the ciphertext, and `decrypt` cuts it at the same offsets. Without a
 * given key, each store has its own and can't read what another sealed.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { cipherInto } from '../main/kit/sealing/cipher-into.ts';
import { contentUnreadable } from '../main/shell/desktop-failures.ts';
import type { SecretStore } from '../main/shell/desktop-shell.ts';

/** Encrypts like a desktop's secret store, with a key from the test. */
export function createSecretsInMemory({
  key = randomBytes(32),
  isAvailable = true,
  backend = 'in-memory',
} = {}): SecretStore {
  return {
    available: async () => isAvailable,
    backend: async () => backend,
    async encrypt(content) {
      const iv = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', key, iv);
      const sealed = Buffer.allocUnsafe(28 + content.length);
      // Has to finish before the tag is read below, since GCM yields the tag only after the last
      // block.
      await cipherInto(sealed, 28, cipher, content);
      sealed.set(iv);
      sealed.set(cipher.getAuthTag(), 12);
      return sealed;
    },
    async decrypt(sealed) {
      try {
        const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, 12), { authTagLength: 16 });
        decipher.setAuthTag(sealed.subarray(12, 28));
        // `final` throws if the tag doesn't match, so a wrong key or altered bytes end in the
        // failure below.
        return Buffer.concat([decipher.update(sealed.subarray(28)), decipher.final()]);
      } catch (cause) {
        throw contentUnreadable(cause);
      }
    },
  };
}
