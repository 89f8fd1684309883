import { randomBytes } from 'node:crypto';
import { safeStorage } from 'electron';
import { openSealedBytes, sealBytes } from '../../kit/sealing/sealed-bytes.ts';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import { contentUnreadable, systemKeyRefused } from '../desktop-failures.ts';
import type { SecretStore } from '../desktop-shell.ts';
import { type KeptSystemKey, WRITTEN_AFTER_MS } from './kept-system-key.ts';

const VERSION = 1;
const HEADER_BYTES = 3;
const PURPOSE = 'velmora-mail';

/** A key, encrypted by the system and in plain form. */
type Key = { locked: Buffer; secret: Buffer };

type Options = {
  /** The copy of the system's key, on platforms that keep that key in a file. Called when first needed. */
  keptKey?: () => KeptSystemKey | undefined;
  /** Called if the system refuses its key. It is not asked again until the program is restarted. */
  onRefused?: (failure: Error) => void;
};

/**
 * Encrypts contents of any size with one key, which the system encrypts. Each content includes the encrypted key, so
 * no separate file can be lost. Sealed bytes: version, length of the encrypted key, the key, the content.
 */
export function createSecretStore({ keptKey, onRefused }: Options = {}): SecretStore {
  const known = new Map<string, Promise<Key>>();
  let current: Promise<Key> | undefined;
  let isKept = false;

  function refused(cause: unknown): Error {
    const failure = systemKeyRefused(keptKey?.()?.profileFile, cause);
    onRefused?.(failure);
    return failure;
  }

  /**
   * Returns whether the system still uses the copied key. If the browser has replaced that key, nothing may be
   * encrypted with the new one.
   */
  const isKeptKeyInUse = loadedOnce(async () => {
    const proof = await keptKey?.()?.proof();
    if (!proof) return false;
    await keyOf(proof).catch((cause) => {
      throw refused(cause);
    });
    return true;
  });

  /**
   * Copies the system's key, because the profile now depends on it. A key that opens older data is already in the
   * browser's file.
   */
  async function keepSystemKey({ locked }: Key, isWritten: boolean): Promise<void> {
    if (isKept) return;
    isKept = true;
    const kept = keptKey?.();
    if (!kept || (await isKeptKeyInUse.get())) return;
    const delay = isWritten ? 0 : WRITTEN_AFTER_MS;
    setTimeout(() => kept.keep(locked).catch(console.error), delay).unref();
  }

  async function makeKey(): Promise<Key> {
    const secret = randomBytes(32);
    try {
      return { secret, locked: await safeStorage.encryptStringAsync(secret.toString('base64')) };
    } catch (cause) {
      current = undefined;
      throw refused(cause);
    }
  }

  async function unlock(locked: Buffer): Promise<Key> {
    try {
      const { result, shouldReEncrypt } = await safeStorage.decryptStringAsync(locked);
      const key = { locked, secret: Buffer.from(result, 'base64') };
      // The key is decrypted once and reused, unless the system wants it encrypted anew.
      if (!shouldReEncrypt) current ??= Promise.resolve(key);
      return key;
    } catch (cause) {
      known.delete(locked.toString('base64'));
      throw (await hasSystemKey()) ? contentUnreadable(cause) : refused(cause);
    }
  }

  function keyOf(locked: Buffer): Promise<Key> {
    const name = locked.toString('base64');
    const key = known.get(name) ?? unlock(locked);
    known.set(name, key);
    return key;
  }

  return {
    async encrypt(content) {
      await isKeptKeyInUse.get();
      current ??= makeKey();
      const key = await current;
      const { locked, secret } = key;
      void keepSystemKey(key, false);
      const header = Buffer.alloc(HEADER_BYTES);
      header.writeUInt8(VERSION);
      header.writeUInt16BE(locked.length, 1);
      return Buffer.concat([header, locked, await sealBytes(content, secret, PURPOSE)]);
    },
    async decrypt(sealed) {
      await isKeptKeyInUse.get();
      if (sealed.length < HEADER_BYTES || sealed[0] !== VERSION) throw contentUnreadable();
      const start = HEADER_BYTES + sealed.readUInt16BE(1);
      const key = await keyOf(sealed.subarray(HEADER_BYTES, start));
      void keepSystemKey(key, true);
      return openSealedBytes(sealed.subarray(start), key.secret, PURPOSE).catch((cause) => {
        throw contentUnreadable(cause);
      });
    },
    available: () => safeStorage.isAsyncEncryptionAvailable().catch(() => false),
    async backend() {
      // Only Linux may have no protection for the key.
      return process.platform === 'linux' ? safeStorage.getSelectedStorageBackend() : 'system';
    },
  };
}

/** `isAsyncEncryptionAvailable` is also true if the user has refused access to the keychain on macOS. */
const hasSystemKey = () =>
  safeStorage.encryptStringAsync('?').then(
    () => true,
    () => false,
  );
