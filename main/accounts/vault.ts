import { isAbsolute } from 'node:path';
import type { KnownTexts } from '../kit/json-document.ts';
import { createSealedFile, type MissingProtection } from '../kit/sealed-file.ts';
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
  const file = createSealedFile({
    path,
    secrets,
    maxFileBytes: 2 * maxBytes,
    unprotected: (reason) => vaultError(UNPROTECTED[reason], 'ENCRYPTION_UNAVAILABLE'),
    tooLarge: () => vaultError('Некорректный размер файла хранилища'),
    unreadable,
  });

  return {
    exists: file.exists,
    async read() {
      const content = await file.read();
      if (content === undefined) return { accounts: [] };
      try {
        return parseVaultBytes(content, maxBytes);
      } catch (error) {
        throw unreadable(error);
      }
    },
    async write(document) {
      await file.write(await vaultBytes(document, maxBytes, known));
      return { ok: true };
    },
    clear: file.remove,
  };
}

const UNPROTECTED: Record<MissingProtection, string> = {
  unavailable: 'Защищённое системное хранилище недоступно. Учётные данные не будут сохранены.',
  unprotected: 'Незащищённый backend хранения запрещён',
};

function unreadable(cause: unknown): Error {
  const message = 'Не удалось открыть защищённое хранилище. Файл сохранён без изменений.';
  return vaultError(message, 'LOCAL_DECRYPT_FAILED', cause);
}
