import { randomBytes } from 'node:crypto';
import { safeStorage } from 'electron';
import { loadedOnce } from '../../kit/loaded-once.ts';
import { openSealedBytes, sealBytes } from '../../kit/sealed-bytes.ts';
import { contentUnreadable, systemKeyRefused } from '../desktop-failures.ts';
import type { SecretStore } from '../desktop-shell.ts';
import { type KeptSystemKey, WRITTEN_AFTER_MS } from './kept-system-key.ts';

const VERSION = 1;
const HEADER_BYTES = 3;
const PURPOSE = 'velmora-mail';

/** A key as the system has locked it, and what it is. */
type Key = { locked: Buffer; secret: Buffer };

type Options = {
  /** Where the system's key lies in a file that can be lost. Asked when it is first needed. */
  keptKey?: () => KeptSystemKey | undefined;
  /** The system doesn't give its key. It is not asked again before the next start of the program. */
  onRefused?: (failure: Error) => void;
};

/**
 * The system locks one key; that key seals the contents, however large. Each content carries the locked key, so there
 * is no file beside it that could be lost. Sealed bytes: version, length of the locked key, the key, the content.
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

  /** Whether the profile keeps the system's key. Nothing is sealed with one that the browser has put in its place. */
  const isKeptKeyInUse = loadedOnce(async () => {
    const proof = await keptKey?.()?.proof();
    if (!proof) return false;
    await keyOf(proof).catch((cause) => {
      throw refused(cause);
    });
    return true;
  });

  /**
   * From now on the profile can't do without the system's key. One that opens what an earlier start has sealed is in the
   * browser's file already.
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
      // One key for everything is unlocked once, unless the system wants to lock it anew.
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
      // Only there can it be that nothing guards the key.
      return process.platform === 'linux' ? safeStorage.getSelectedStorageBackend() : 'system';
    },
  };
}

/**
 * `isAsyncEncryptionAvailable` only says that the system was asked, not that it gave the key: a user who refuses macOS
 * the access to the keychain is not seen there.
 */
const hasSystemKey = () =>
  safeStorage.encryptStringAsync('?').then(
    () => true,
    () => false,
  );
