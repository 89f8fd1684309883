import { readFile } from 'node:fs/promises';
import { errorCode } from '../../../shared/user-error.ts';
import { fileSize } from '../files/file-size.ts';
import { removeFile } from '../files/held-files.ts';
import { replaceFile } from '../files/replace-file.ts';
import type { SecretStore } from './secret-store.ts';

/** "unavailable": there is no keyring. "unprotected": the keyring would store its secrets as plain text. */
export type MissingProtection = 'unavailable' | 'unprotected';

type Dependencies = {
  path: string;
  secrets: SecretStore;
  /** Larger files are refused. */
  maxFileBytes: number;
  /** Each owner of a file words these errors itself. */
  unprotected: (reason: MissingProtection) => Error;
  tooLarge: () => Error;
  /** The error for a file that exists but can't be opened. By default the cause itself is thrown. */
  unreadable?: (cause: unknown) => Error;
};

const TYPE_PASSWORD = 'Повторите попытку, и система снова спросит пароль связки ключей.';

export type SealedFile = ReturnType<typeof createSealedFile>;

/** A file that only this user's session can open. Callers must queue their writes. */
export function createSealedFile(dependencies: Dependencies) {
  const { path, secrets, maxFileBytes, unprotected, tooLarge, unreadable } = dependencies;

  async function requireProtection(): Promise<void> {
    const reason = await missingProtection(secrets);
    if (!reason) return;
    const error = unprotected(reason);
    // A keyring that is installed is only unavailable if the user hasn't typed its password.
    if (secrets.advice) error.message += ` ${(await secrets.advice()) ?? TYPE_PASSWORD}`;
    throw error;
  }

  /** A locked keyring doesn't mean that the file is damaged. */
  const readFailure = (error: unknown) =>
    unreadable && errorCode(error) !== 'ENCRYPTION_UNAVAILABLE' ? unreadable(error) : error;

  return {
    requireProtection,
    async exists(): Promise<boolean> {
      return (await fileSize(path)) !== undefined;
    },
    /** The decrypted content, or undefined if the file doesn't exist. */
    async read(): Promise<Buffer | undefined> {
      const size = await fileSize(path).catch((error) => {
        throw readFailure(error);
      });
      if (size === undefined) return undefined;
      await requireProtection();
      if (size > maxFileBytes) throw tooLarge();
      try {
        return await secrets.decrypt(await readFile(path));
      } catch (error) {
        throw readFailure(error);
      }
    },
    /** Replaces the content completely, or leaves the old one. */
    async write(content: Buffer, putInPlace?: (next: string) => Promise<void>): Promise<void> {
      await requireProtection();
      await replaceFile(path, await secrets.encrypt(content), putInPlace);
    },
    async remove(): Promise<void> {
      await removeFile(path);
    },
  };
}

export async function missingProtection(secrets: SecretStore): Promise<MissingProtection | undefined> {
  if (!(await secrets.available())) return 'unavailable';
  return (await secrets.backend()) === 'basic_text' ? 'unprotected' : undefined;
}
