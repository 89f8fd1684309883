import { isAbsolute } from 'node:path';
import { errorCode } from '../../shared/user-error.ts';
import { createFormerFile } from '../kit/former-file.ts';
import type { KnownTexts } from '../kit/json-document.ts';
import { createSealedFile, type MissingProtection, type SealedFile } from '../kit/sealed-file.ts';
import { createSerialQueue } from '../kit/serial-queue.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { MAX_VAULT_BYTES, parseVaultBytes, type VaultData, vaultBytes, vaultError } from './vault-data.ts';

/** A document in a file that only this user's session can read. Callers queue their own changes. */
export type Vault = {
  exists(): Promise<boolean>;
  /** The document; one without accounts when there is no file. */
  read(): Promise<VaultData>;
  /**
   * Puts the document in the place of the last one. Nobody may change it from now on: an entry of a list that the
   * next document shares with it is not written as text again.
   */
  write<Document extends Pick<VaultData, 'accounts'>>(document: Document): Promise<{ ok: true }>;
  clear(): Promise<void>;
  /** Removes the damaged file that was put aside, if there is one. It may still hold the passwords of removed accounts. */
  removeDamaged(): Promise<void>;
};

type Dependencies = {
  path: string;
  secrets: SecretStore;
  maxBytes?: number;
  /** For what nobody else has: of a damaged file only the last write is lost. */
  keepsFormer?: boolean;
  /** Makes a former document fit for what may have been done since. */
  adaptFormer?: (document: VaultData) => void;
  /** A damaged file is told of once and put aside, so that its owner can begin anew. */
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
  /** Who reads a damaged file replaces it, and must not meet a new one there. */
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
    // A network drive may have failed for a moment only.
    if (found && 'damage' in found) found = await look();
    if (found && !('damage' in found)) return found;
    // To the program it looks as if it had been killed before its last write.
    const before = await documentIn(sealedAt(former.path)).catch(damageIn);
    if (before && !('damage' in before)) {
      adaptFormer?.(before);
      await former.keepDamaged();
      const content = await vaultBytes(before, maxBytes, known);
      // On a full disk it can still be read. The next change that has room takes the place of the damaged file.
      await file.write(content).catch(() => {});
      return before;
    }
    if (!found) return { accounts: [] };
    if (givesWay) await former.putAside();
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
        // In this order: what is left of it would come back.
        await former.remove();
        await file.remove();
      }),
    removeDamaged: () => inTurn(former.removeDamaged),
  };
}

/**
 * Only what can't be read or opened is damaged. A file that is held by another program and a locked keyring say nothing
 * about the content, and what opens but makes no sense here was written by a newer version of the program.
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

function unreadable(cause: unknown): Error {
  const message = 'Не удалось открыть защищённое хранилище. Файл сохранён без изменений.';
  return vaultError(message, 'LOCAL_DECRYPT_FAILED', cause);
}
