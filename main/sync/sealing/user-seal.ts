import { createSecretKey, hkdfSync, type KeyObject } from 'node:crypto';
import { validDataKey } from '../../../shared/sync/recovery-keys.ts';
import { openSealedBytes, sealBytes } from '../../kit/sealing/sealed-bytes.ts';
import { secretBytes } from '../../kit/sealing/secret-bytes.ts';
import type { SyncSession } from '../session/sync-session.ts';

const KEY_BYTES = 32;

export type SealOwner = Pick<SyncSession, 'userId' | 'vaultKey'>;
/** Identifies one document among those with the same purpose. */
type Place = (string | number)[];

/** Seals a user's data. `purpose` must never change. Each document opens only at its own place. */
export function createUserSeal(purpose: string, { userId, vaultKey }: SealOwner) {
  const key = deriveKey(purpose, vaultKey);
  const label = (place: Place) => JSON.stringify([purpose, userId, ...place]);
  const seal = (content: Buffer, ...place: Place) => sealBytes(content, key, label(place));
  const open = (sealed: Buffer, ...place: Place) => openSealedBytes(sealed, key, label(place));

  return {
    seal,
    /** Returns the content, to be declared with `using`. */
    open,
    async sealJson(value: unknown, ...place: Place): Promise<Buffer> {
      using plaintext = secretBytes(Buffer.from(JSON.stringify(value)));
      return await seal(plaintext, ...place);
    },
    async openJson(sealed: Buffer, ...place: Place): Promise<unknown> {
      using plaintext = await open(sealed, ...place);
      return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext));
    },
  };
}

function deriveKey(purpose: string, vaultKey: unknown): KeyObject {
  if (!validDataKey(vaultKey)) throw new Error('Nothing is sealed without a valid data key');
  using dataKey = secretBytes(Buffer.from(vaultKey, 'base64url'));
  const derived = hkdfSync('sha256', dataKey, Buffer.alloc(KEY_BYTES), purpose, KEY_BYTES);
  using key = secretBytes(Buffer.from(derived));
  return createSecretKey(key);
}
