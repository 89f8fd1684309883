import { readFile, rm } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { errorCode } from '../../shared/user-error.ts';
import { fileSize } from '../kit/file-size.ts';
import type { KnownTexts } from '../kit/json-document.ts';
import { replaceFile } from '../kit/replace-file.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { MAX_VAULT_BYTES, parseVaultBytes, type VaultData, vaultBytes, vaultError } from './vault-data.ts';

/** A document in a file that only this user's session can read. Callers queue their own writes. */
export type Vault = {
  exists(): Promise<boolean>;
  /** The document; one without accounts when there is no file. */
  read(): Promise<VaultData>;
  /**
   * Puts the document in the place of the last one. Nobody may change it from now on: an entry of a list that the
   * next document shares with it is not written as text again.
   */
  write(document: VaultData): Promise<{ ok: true }>;
  clear(): Promise<void>;
};

type Dependencies = { path: string; secrets: SecretStore; maxBytes?: number };

export function createVault({ path, secrets, maxBytes = MAX_VAULT_BYTES }: Dependencies): Vault {
  if (!isAbsolute(path)) throw vaultError('Нужен абсолютный путь хранилища');
  const known: KnownTexts = new WeakMap();

  return {
    async exists() {
      return (await fileSize(path)) !== undefined;
    },
    async read() {
      const size = await fileSize(path);
      if (size === undefined) return { accounts: [] };
      await requireEncryption(secrets);
      if (size > 2 * maxBytes) throw vaultError('Некорректный размер файла хранилища');
      try {
        return parseVaultBytes(await secrets.decrypt(await readFile(path)), maxBytes);
      } catch (error) {
        if (errorCode(error) === 'ENCRYPTION_UNAVAILABLE') throw error;
        const message = 'Не удалось открыть защищённое хранилище. Файл сохранён без изменений.';
        throw vaultError(message, 'LOCAL_DECRYPT_FAILED', error);
      }
    },
    async write(document) {
      await requireEncryption(secrets);
      const content = await vaultBytes(document, maxBytes, known);
      await replaceFile(path, await secrets.encrypt(content));
      return { ok: true };
    },
    async clear() {
      await rm(path, { force: true });
    },
  };
}

async function requireEncryption(secrets: SecretStore): Promise<void> {
  if (!(await secrets.available())) {
    throw vaultError(
      'Защищённое системное хранилище недоступно. Учётные данные не будут сохранены.',
      'ENCRYPTION_UNAVAILABLE',
    );
  }
  if ((await secrets.backend()) === 'basic_text') {
    throw vaultError('Незащищённый backend хранения запрещён', 'ENCRYPTION_UNAVAILABLE');
  }
}
