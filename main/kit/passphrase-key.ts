import { scrypt } from 'node:crypto';
import { promisify } from 'node:util';
import { secretBytes } from './secret-bytes.ts';

// Never read from a file: one that arrives from elsewhere cannot demand more work or memory.
const COST = { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };

/** The key of a file that the user takes along, for `using`. Slow on purpose, against guessing the phrase. */
export async function passphraseKey(passphrase: string, salt: Uint8Array): Promise<Buffer & Disposable> {
  const derive = promisify<string, Uint8Array, number, typeof COST, Buffer>(scrypt);
  return secretBytes(await derive(passphrase, salt, 32, COST));
}
