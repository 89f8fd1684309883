import { scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { secretBytes } from './secret-bytes.ts';

// These costs are never read from a file, because a foreign file could demand any amount of work or memory.
const COST = { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };

/**
 * Derives the key of an exported file from its pass phrase. It is slow on purpose, against guessing. Use it with
 * `using`, which clears the bytes.
 */
export async function passphraseKey(passphrase: string, salt: Uint8Array): Promise<Buffer & Disposable> {
  const derive = promisify<string, Uint8Array, number, typeof COST, Buffer>(scrypt);
  return secretBytes(await derive(passphrase, salt, 32, COST));
}
