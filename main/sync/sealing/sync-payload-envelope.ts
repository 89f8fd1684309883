import { randomBytes } from 'node:crypto';
import { isPassphrase } from '../../../shared/passphrase.ts';
import { isRecord } from '../../../shared/records.ts';
import {
  MAX_VAULT_BYTES,
  usableVaultData,
  type VaultData,
  vaultBytes,
  vaultError,
} from '../../accounts/vault-data.ts';
import { exactBase64 } from '../../kit/sealing/exact-base64.ts';
import { passphraseKey } from '../../kit/sealing/passphrase-key.ts';
import { openSealedBytes, SEAL_BYTES, sealBytes } from '../../kit/sealing/sealed-bytes.ts';
import { secretBytes } from '../../kit/sealing/secret-bytes.ts';

/** A document sealed with a pass phrase. All byte strings are base64. */
export type SyncPayloadEnvelope = {
  version: 1;
  salt: string;
  iv: string;
  tag: string;
  ciphertext: string;
};

const PURPOSE = 'velmora-mail:sync-payload:v1';
const SALT_BYTES = 16;
const IV_BYTES = 12;
const TAG_BYTES = SEAL_BYTES - IV_BYTES;

export async function encryptSyncPayload(
  document: VaultData,
  passphrase: string,
): Promise<SyncPayloadEnvelope> {
  requirePassphrase(passphrase);
  using plaintext = secretBytes(await vaultBytes(document));
  const salt = randomBytes(SALT_BYTES);
  using key = await passphraseKey(passphrase, salt);
  const sealed = await sealBytes(plaintext, key, PURPOSE);
  return {
    version: 1,
    salt: salt.toString('base64'),
    iv: sealed.toString('base64', 0, IV_BYTES),
    tag: sealed.toString('base64', IV_BYTES, SEAL_BYTES),
    ciphertext: sealed.toString('base64', SEAL_BYTES),
  };
}

export async function decryptSyncPayload(envelope: unknown, passphrase: string): Promise<VaultData> {
  requirePassphrase(passphrase);
  if (!isRecord(envelope) || envelope.version !== 1) throw vaultError('Неподдерживаемая версия хранилища');
  const salt = decodeBase64(envelope.salt, SALT_BYTES, SALT_BYTES);
  const iv = decodeBase64(envelope.iv, IV_BYTES, IV_BYTES);
  const tag = decodeBase64(envelope.tag, TAG_BYTES, TAG_BYTES);
  const ciphertext = decodeBase64(envelope.ciphertext, 1, MAX_VAULT_BYTES);
  using key = await passphraseKey(passphrase, salt);
  try {
    const sealed = Buffer.concat([iv, tag, ciphertext]);
    using plaintext = await openSealedBytes(sealed, key, PURPOSE);
    return usableVaultData(plaintext);
  } catch (error) {
    const message = 'Не удалось расшифровать хранилище. Проверьте ключ синхронизации.';
    throw vaultError(message, 'DECRYPT_FAILED', error);
  }
}

function requirePassphrase(passphrase: unknown): void {
  if (!isPassphrase(passphrase)) {
    throw vaultError('Ключ синхронизации должен содержать от 12 до 1024 символов', 'PASSPHRASE_INVALID');
  }
}

function decodeBase64(value: unknown, minBytes: number, maxBytes: number): Buffer {
  const bytes = exactBase64(value, minBytes, maxBytes);
  if (!bytes) throw vaultError('Некорректное зашифрованное хранилище');
  return bytes;
}
