import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { cipherInto } from '../../kit/sealing/cipher-into.ts';
import { loadedOnce } from '../../kit/waiting/loaded-once.ts';
import { createSerialQueue } from '../../kit/waiting/serial-queue.ts';
import { contentUnreadable, keyringUnavailable } from '../desktop-failures.ts';
import type { SecretStore } from '../desktop-shell.ts';
import type { DesktopBus } from './desktop-bus.ts';
import { findKeyrings, type Keyring } from './keyrings.ts';

const CURRENT = 'current key';

/** Long enough for the user to type the keyring's password. */
const UNLOCK_DEADLINE = 120_000;

const VERSION = 1;
const ID_BYTES = 36;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const HEADER_BYTES = 1 + ID_BYTES + NONCE_BYTES;

type Key = { id: string; secret: Buffer };

/**
 * Encrypts data with AES-256-GCM and a random key from the desktop's keyring. Sealed bytes: version, id of the key,
 * nonce, tag, ciphertext. Each key has its own entry, which is never overwritten; "current key" only names the one to
 * encrypt with. So if two programs start at once and both create a key, each can still decrypt its own data.
 */
export function createSecretStore(session: DesktopBus): SecretStore {
  // Keeps the keys in memory, because mail is also saved while the screen and the keyring are locked.
  const known = new Map<string, Key>();
  let current: Key | undefined;
  const inTurn = createSerialQueue();

  /** Allows one call at a time, so that the desktop asks for the keyring's password only once. */
  async function ask<T>(call: () => Promise<T>): Promise<T> {
    const answer = inTurn(call);
    const { promise: deadline, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => reject(new Error('The keyring does not answer')), UNLOCK_DEADLINE);
    try {
      return await Promise.race([answer, deadline]);
    } catch (cause) {
      throw keyringUnavailable(cause);
    } finally {
      clearTimeout(timer);
    }
  }

  /**
   * Searches all keyrings, because a computer may have two, and another one may serve this session than served the last.
   * What is found elsewhere is copied into this session's keyring.
   */
  async function read(name: string): Promise<string | undefined> {
    let first: Keyring | undefined;
    for await (const keyring of findKeyrings(session)) {
      first ??= keyring;
      // Files whose key isn't found count as damaged and are set aside, so all keyrings must have answered.
      if (!keyring && name !== CURRENT) throw new Error('A keyring that may have the key does not answer');
      const found = await keyring?.read(name);
      // KWallet writes a value seconds after its name. If the session ends in between, the value is empty.
      if (!found) continue;
      if (keyring !== first) await first?.write(name, found).catch(() => {});
      return found;
    }
    if (!first) throw new Error('There is no keyring');
    return undefined;
  }

  async function readKey(id: string): Promise<Key | undefined> {
    const stored = known.get(id) ?? parseKey(id, await read(id));
    if (stored) known.set(id, stored);
    return stored;
  }

  async function storedKey(): Promise<Key | undefined> {
    const id = await read(CURRENT);
    return id ? readKey(id) : undefined;
  }

  /** Without a time limit, because the user may first have to choose the password of a new keyring. */
  const firstKey = loadedOnce(async (): Promise<Key> => {
    try {
      const { value: keyring } = await findKeyrings(session).next();
      if (!keyring) throw new Error('There is no keyring');
      await keyring.createIfMissing();
      return await ask(() => makeKey(keyring));
    } catch (cause) {
      throw keyringUnavailable(cause);
    }
  });

  async function makeKey(keyring: Keyring): Promise<Key> {
    const key = { id: randomUUID(), secret: randomBytes(32) };
    await keyring.write(key.id, key.secret.toString('base64'));
    await keyring.write(CURRENT, key.id);
    known.set(key.id, key);
    return key;
  }

  async function currentKey(): Promise<Key> {
    current ??= (await ask(storedKey)) ?? (await firstKey.get());
    return current;
  }

  return {
    async encrypt(content) {
      const { id, secret } = await currentKey();
      const nonce = randomBytes(NONCE_BYTES);
      const header = Buffer.concat([Buffer.from([VERSION]), Buffer.from(id, 'latin1'), nonce]);
      const cipher = createCipheriv('aes-256-gcm', secret, nonce).setAAD(header);
      const sealed = Buffer.allocUnsafe(HEADER_BYTES + TAG_BYTES + content.length);
      await cipherInto(sealed, HEADER_BYTES + TAG_BYTES, cipher, content);
      sealed.set(header);
      sealed.set(cipher.getAuthTag(), HEADER_BYTES);
      return sealed;
    },

    async decrypt(sealed) {
      if (sealed[0] !== VERSION || sealed.length < HEADER_BYTES + TAG_BYTES) throw contentUnreadable();
      const header = sealed.subarray(0, HEADER_BYTES);
      const id = header.toString('latin1', 1, 1 + ID_BYTES);
      const key = known.get(id) ?? (await ask(() => readKey(id)));
      if (!key) throw contentUnreadable();
      const decipher = createDecipheriv('aes-256-gcm', key.secret, header.subarray(1 + ID_BYTES));
      decipher.setAAD(header).setAuthTag(sealed.subarray(HEADER_BYTES, HEADER_BYTES + TAG_BYTES));
      const start = decipher.update(sealed.subarray(HEADER_BYTES + TAG_BYTES));
      try {
        return Buffer.concat([start, decipher.final()]);
      } catch (cause) {
        throw contentUnreadable(cause);
      }
    },

    async available() {
      return currentKey().then(
        () => true,
        () => false,
      );
    },

    async backend() {
      return 'secret-service';
    },
  };
}

function parseKey(id: string, stored: string | undefined): Key | undefined {
  const secret = Buffer.from(stored ?? '', 'base64');
  return secret.length === 32 ? { id, secret } : undefined;
}
