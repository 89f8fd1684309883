import { isAbsolute } from 'node:path';
import { errorCode } from '../../shared/user-error.ts';
import { createFormerFile } from '../kit/files/former-file.ts';
import type { KnownTexts } from '../kit/input/json-document.ts';
import { createSealedFile, type MissingProtection, type SealedFile } from '../kit/sealing/sealed-file.ts';
import { createSerialQueue } from '../kit/waiting/serial-queue.ts';
import { lostKeyAdvice } from '../shell/desktop-failures.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { MAX_VAULT_BYTES, parseVaultBytes, type VaultData, vaultBytes, vaultError } from './vault-data.ts';

/** Stores a document in an encrypted file that only this user can read. Callers have to serialise their own changes. */
export type Vault = {
  exists(): Promise<boolean>;
  /** The document, or one without accounts if there is no file. */
  read(): Promise<VaultData>;
  /**
   * Replaces the stored document. It must not be changed afterwards: entries that the next document shares with it
   * aren't converted to JSON again.
   */
  write<Document extends Pick<VaultData, 'accounts'>>(document: Document): Promise<{ ok: true }>;
  clear(): Promise<void>;
  /** Deletes the damaged file that was set aside, if any. It may still hold the passwords of removed accounts. */
  removeDamaged(): Promise<void>;
};

type Dependencies = {
  path: string;
  secrets: SecretStore;
  maxBytes?: number;
  /** Keeps the previous version, so that a damaged file loses only the last write. For data that exists nowhere else. */
  keepsFormer?: boolean;
  /** Adapts a restored previous version to changes that may have been made since. */
  adaptFormer?: (document: VaultData) => void;
  /** Reports a damaged file once and sets it aside, so that a new one can be created. */
  givesWay?: boolean;
};

export function createVault({
  path,
  secrets,
  maxBytes = MAX_VAULT_BYTES,
  keepsFormer,
  adaptFormer,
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
  /** Reading may replace a damaged file, so reads and writes run one after the other. */
  const inTurn = createSerialQueue();

  async function documentIn(file: SealedFile): Promise<VaultData | undefined> {
    const content = await file.read();
    try {
      return content && parseVaultBytes(content, maxBytes);
    } catch (error) {
      throw unreadable(error);
    }
  }

  async function read(): Promise<VaultData> {
    const look = () => documentIn(file).catch(damageIn);
    let found = await look();
    // Tried again, because a network drive may have failed only briefly.
    if (found && 'damage' in found) found = await look();
    if (found && !('damage' in found)) return found;
    // Restores the previous version, as if the program had been killed before its last write.
    const before = await documentIn(sealedAt(former.path)).catch(damageIn);
    if (before && !('damage' in before)) {
      adaptFormer?.(before);
      await former.keepDamaged();
      const content = await vaultBytes(before, maxBytes, known);
      // On a full disk the previous version stays readable, and the next successful write replaces the damaged file.
      await file.write(content).catch(() => {});
      return before;
    }
    if (!found) return { accounts: [] };
    if (!givesWay) throw unreadable(found.damage, lostKeyAdvice(path));
    await former.putAside();
    throw found.damage;
  }

  async function write(document: Pick<VaultData, 'accounts'>): Promise<{ ok: true }> {
    const content = await vaultBytes(document, maxBytes, known);
    await file.write(content, keepsFormer ? former.replaceBy : undefined);
    return { ok: true };
  }

  return {
    exists: file.exists,
    read: () => inTurn(read),
    write: (document) => inTurn(() => write(document)),
    clear: () =>
      inTurn(async () => {
        // The previous version is removed first. Otherwise an interrupted removal would restore it.
        await former.remove();
        await file.remove();
      }),
    removeDamaged: () => inTurn(former.removeDamaged),
  };
}

/**
 * Only a file that can't be read or decrypted counts as damaged. A file locked by another program and a locked
 * keyring don't, nor does decrypted content that is invalid here, which a newer program version has written.
 */
function damageIn(error: unknown): { damage: unknown } {
  const cause = error instanceof Error ? error.cause : undefined;
  if (!['CONTENT_UNREADABLE', 'EIO'].includes(errorCode(cause) ?? '')) throw error;
  return { damage: error };
}

const UNPROTECTED: Record<MissingProtection, string> = {
  unavailable: 'Защищённое системное хранилище недоступно. Учётные данные не будут сохранены.',
  unprotected: 'Незащищённый backend хранения запрещён',
};

function unreadable(cause: unknown, advice = ''): Error {
  const message = 'Не удалось открыть защищённое хранилище. Файл сохранён без изменений.';
  return vaultError(`${message} ${advice}`.trim(), 'LOCAL_DECRYPT_FAILED', cause);
}
