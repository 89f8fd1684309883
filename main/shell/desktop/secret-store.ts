import { randomBytes } from 'node:crypto';
import { safeStorage } from 'electron';
import { openSealedBytes, sealBytes } from '../../kit/sealed-bytes.ts';
import { contentUnreadable, keyringUnavailable } from '../desktop-failures.ts';
import type { SecretStore } from '../desktop-shell.ts';

const VERSION = 1;
const HEADER_BYTES = 3;
const PURPOSE = 'velmora-mail';

/** A key as the system has locked it, and what it is. */
type Key = { locked: Buffer; secret: Buffer };

/**
 * The system locks one key; that key seals the contents, however large. Each content carries the locked key, so there
 * is no file beside it that could be lost. Sealed bytes: version, length of the locked key, the key, the content.
 */
export function createSecretStore(): SecretStore {
  const known = new Map<string, Promise<Key>>();
  let current: Promise<Key> | undefined;

  async function makeKey(): Promise<Key> {
    const secret = randomBytes(32);
    try {
      return { secret, locked: await safeStorage.encryptStringAsync(secret.toString('base64')) };
    } catch (cause) {
      current = undefined;
      throw keyringUnavailable(cause);
    }
  }

  async function unlock(locked: Buffer): Promise<Key> {
    try {
      const { result, shouldReEncrypt } = await safeStorage.decryptStringAsync(locked);
      const key = { locked, secret: Buffer.from(result, 'base64') };
      // One key for everything is unlocked once, unless the system wants to lock it anew.
      if (!shouldReEncrypt) current ??= Promise.resolve(key);
      return key;
    } catch (cause) {
      known.delete(locked.toString('base64'));
      throw (await isAvailable()) ? contentUnreadable(cause) : keyringUnavailable(cause);
    }
  }

  function keyOf(locked: Buffer): Promise<Key> {
    const name = locked.toString('base64');
    const key = known.get(name) ?? unlock(locked);
    known.set(name, key);
    return key;
  }

  const isAvailable = () => safeStorage.isAsyncEncryptionAvailable().catch(() => false);

  return {
    async encrypt(content) {
      current ??= makeKey();
      const { locked, secret } = await current;
      const header = Buffer.alloc(HEADER_BYTES);
      header.writeUInt8(VERSION);
      header.writeUInt16BE(locked.length, 1);
      return Buffer.concat([header, locked, await sealBytes(content, secret, PURPOSE)]);
    },
    async decrypt(sealed) {
      if (sealed.length < HEADER_BYTES || sealed[0] !== VERSION) throw contentUnreadable();
      const start = HEADER_BYTES + sealed.readUInt16BE(1);
      const { secret } = await keyOf(sealed.subarray(HEADER_BYTES, start));
      return openSealedBytes(sealed.subarray(start), secret, PURPOSE).catch((cause) => {
        throw contentUnreadable(cause);
      });
    },
    available: isAvailable,
    async backend() {
      // Only there can it be that nothing guards the key.
      return process.platform === 'linux' ? safeStorage.getSelectedStorageBackend() : 'system';
    },
  };
}
