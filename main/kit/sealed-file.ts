import { readFile } from 'node:fs/promises';
import { errorCode } from '../../shared/user-error.ts';
import type { SecretStore } from '../shell/desktop-shell.ts';
import { fileSize } from './file-size.ts';
import { removeFile } from './held-files.ts';
import { replaceFile } from './replace-file.ts';

/** Why nothing can be sealed: there is no keyring, or it would keep its secrets as plain text. */
export type MissingProtection = 'unavailable' | 'unprotected';

type Dependencies = {
  path: string;
  secrets: SecretStore;
  /** The largest file that is read at all. */
  maxFileBytes: number;
  /** Each owner tells these in its own words. */
  unprotected: (reason: MissingProtection) => Error;
  tooLarge: () => Error;
  /** For a file that is there and can't be opened. Without it the cause itself is told. */
  unreadable?: (cause: unknown) => Error;
};

export type SealedFile = ReturnType<typeof createSealedFile>;

/** One content in a file that only this user's session can open. Callers queue their own writes. */
export function createSealedFile(dependencies: Dependencies) {
  const { path, secrets, maxFileBytes, unprotected, tooLarge, unreadable } = dependencies;

  async function requireProtection(): Promise<void> {
    const reason = await missingProtection(secrets);
    if (reason) throw unprotected(reason);
  }

  /** A locked keyring says nothing about the file. */
  const readFailure = (error: unknown) =>
    unreadable && errorCode(error) !== 'ENCRYPTION_UNAVAILABLE' ? unreadable(error) : error;

  return {
    requireProtection,
    async exists(): Promise<boolean> {
      return (await fileSize(path)) !== undefined;
    },
    /** The content as it was written, or nothing when there is no file. */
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
    /** Puts the content in the place of the last one, or leaves that as it was. */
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
