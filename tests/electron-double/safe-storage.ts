import { hash, randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createSecretsInMemory } from '../secrets-in-memory.ts';
import { application } from './app.ts';
import { desktop, requirePlatform } from './desktop.ts';
import { strict } from './strict.ts';

/** The key in the system's keychain. On Windows it is in a file instead. */
const keychain = randomBytes(32).toString('base64');
let keys: ReturnType<typeof createSecretsInMemory> | undefined;
let isAsked = false;

/** Asks the system once; the answer holds until the program ends. */
function systemKeys() {
  if (!desktop.isReady) throw new Error('safeStorage cannot be used before app is ready');
  if (!isAsked) {
    isAsked = true;
    const key = process.platform === 'win32' ? windowsKey() : desktop.keyring.givesKey && keychain;
    keys = key ? createSecretsInMemory({ key: hash('sha256', key, 'buffer') }) : undefined;
  }
  return keys;
}

/** Returns the key from the file. A key that is missing, or that this Windows can't open, is replaced by a new one. */
function windowsKey(): string {
  const file = join(application.getPath('userData'), 'Local State');
  let state: { os_crypt?: { encrypted_key?: string } } = {};
  try {
    state = JSON.parse(readFileSync(file, 'utf8'));
  } catch {}
  const stored = state.os_crypt?.encrypted_key;
  const { givesKey, windows } = desktop.keyring;
  if (givesKey && stored?.startsWith(windows)) return stored;
  const made = windows + randomBytes(32).toString('base64');
  writeFileSync(file, JSON.stringify({ ...state, os_crypt: { encrypted_key: made } }));
  return made;
}

function requireKeys() {
  const found = systemKeys();
  if (!found) throw new Error('Error while encrypting the text provided to safeStorage.encryptStringAsync.');
  return found;
}

export const safeStorage = strict('safeStorage', {
  /** Returns true once the system was asked, even if it gave no key. */
  async isAsyncEncryptionAvailable() {
    if (desktop.isReady) systemKeys();
    return desktop.isReady;
  },
  async encryptStringAsync(text) {
    return requireKeys().encrypt(Buffer.from(text));
  },
  async decryptStringAsync(encrypted) {
    return { result: String(await requireKeys().decrypt(encrypted)), shouldReEncrypt: false };
  },
  getSelectedStorageBackend() {
    requirePlatform('safeStorage.getSelectedStorageBackend', 'linux');
    return desktop.keyring.backend;
  },
} satisfies Partial<Electron.SafeStorage>);
