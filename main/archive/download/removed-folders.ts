import type { MailArchive } from '../store/mail-archive.ts';
import type { AccountNotes } from './account-notes.ts';

/**
 * Keeps the copies of folders that the server no longer lists. Usually the folder was renamed or moved: while its new
 * copy is made, the letters are taken from the old one.
 */
export function createRemovedFolders(archive: MailArchive, notes: AccountNotes) {
  const pathsOf = async (accountId: string) => (await notes.read(accountId)).removedFolders ?? [];

  return {
    /** Must be called before the folders leave the stored list, so that their copies are deleted even after a crash. */
    async note(accountId: string, paths: readonly string[]): Promise<void> {
      const removedFolders = [...new Set([...(await pathsOf(accountId)), ...paths])];
      await notes.change(accountId, { removedFolders });
    },

    /** Deletes the remaining copies, except those of folders that are on the server again. */
    async end(accountId: string, isListed: (path: string) => boolean): Promise<void> {
      const paths = await pathsOf(accountId);
      if (paths.length === 0) return;
      for (const path of paths) if (!isListed(path)) await archive.removeFolder(accountId, path);
      await notes.change(accountId, { removedFolders: [] });
    },
  };
}
export type RemovedFolders = ReturnType<typeof createRemovedFolders>;
