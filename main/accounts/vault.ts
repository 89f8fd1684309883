import { isAbsolute } from 'node:path';
import { errorCode } from '../../shared/user-error.ts';
import { createFormerFile } from '../kit/former-file.ts';
import type { KnownTexts } from '../kit/json-document.ts';
import { createSealedFile, type MissingProtection, type SealedFile } from '../kit/sealed-file.ts';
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

type Dependencies = {
  path: string;
  secrets: SecretStore;
  maxBytes?: number;
  /** For what nobody else has: of a damaged file only the last write is lost. */
  keepsFormer?: boolean;
  /** A damaged file is told of once and put aside, so that its owner can begin anew. */
  givesWay?: boolean;
};

export function createVault({
  path,
  secrets,
  maxBytes = MAX_VAULT_BYTES,
  keepsFormer,
  givesWay,
}: Dependencies): Vault {
  if (!isAbsolute(path)) throw vaultError('Нужен абсолютный путь хранилища');
  const known: KnownTexts = new WeakMap();
  const former = createFormerFile(path);
  const sealedAt = (path: string) =>
    createSealedFile({
      path,
      secrets,
      maxFileBytes: 2 * maxBytes,
      unprotected: (reason) => vaultError(UNPROTECTED[reason], 'ENCRYPTION_UNAVAILABLE'),
      tooLarge: () => vaultError('Некорректный размер файла хранилища'),
      unreadable,
    });
  const file = sealedAt(path);

  async function documentIn(file: SealedFile): Promise<VaultData | undefined> {
    const content = await file.read();
    try {
      return content && parseVaultBytes(content, maxBytes);
    } catch (error) {
      throw unreadable(error);
    }
  }

  return {
    exists: file.exists,
    async read() {
      const found = await documentIn(file).catch(damageIn);
      if (found && !('damage' in found)) return found;
      // To the program it looks as if it had been killed before its last write.
      const before = await documentIn(sealedAt(former.path)).catch(damageIn);
      if (before && !('damage' in before)) {
        await former.restore();
        return before;
      }
      if (!found) return { accounts: [] };
      if (givesWay) await former.putAside();
      throw found.damage;
    },
    async write(document) {
      const content = await vaultBytes(document, maxBytes, known);
      await file.requireProtection();
      if (keepsFormer) await former.keep();
      await file.write(content);
      return { ok: true };
    },
    async clear() {
      await file.remove();
      await former.remove();
    },
  };
}

/** A file that is only held by another program for a moment, or a locked keyring, says nothing about the content. */
function damageIn(error: unknown): { damage: unknown } {
  const cause = error instanceof Error ? error.cause : undefined;
  const isHeld = cause instanceof Error && 'syscall' in cause && errorCode(cause) !== 'EIO';
  if (isHeld || errorCode(error) === 'ENCRYPTION_UNAVAILABLE') throw error;
  return { damage: error };
}

const UNPROTECTED: Record<MissingProtection, string> = {
  unavailable: 'Защищённое системное хранилище недоступно. Учётные данные не будут сохранены.',
  unprotected: 'Незащищённый backend хранения запрещён',
};

function unreadable(cause: unknown): Error {
  const message = 'Не удалось открыть защищённое хранилище. Файл сохранён без изменений.';
  return vaultError(message, 'LOCAL_DECRYPT_FAILED', cause);
}
