import type { ArchiveSummary } from '../../mail/mail-provider.ts';
import type { ArchivedRef, MailArchive } from '../store/mail-archive.ts';
import type { AccountNotes } from './account-notes.ts';
import type { FoundLetter } from './folder-scan.ts';

/** Letters are deleted in batches, so that other requests to the archive wait for one batch at most. */
const DROPPED_TOGETHER = 512;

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

    /** Offers the removed folders' letters for one step in another folder. */
    async lettersFor(accountId: string, path: string) {
      // The folder may have been renamed back.
      const others = (await pathsOf(accountId)).filter((removed) => removed !== path);
      const taken: { from: ArchivedRef; to: ArchivedRef }[] = [];
      return {
        /** Finds the stored copy of a letter from the server's list. */
        async find(listed: ArchiveSummary): Promise<FoundLetter | null> {
          for (const folder of others) {
            const from = { ...listed, folder };
            const stored = await archive.get(from);
            if (!stored || !isSameLetter(stored, listed)) continue;
            taken.push({ from, to: listed });
            const copy = await archive.openRawWithSize(from);
            return copy && { ...copy, preview: stored.preview };
          }
          return null;
        },
        /** Deletes the old copies of letters that are now stored in their new folder. */
        async dropTaken(): Promise<void> {
          while (taken.length > 0) {
            const some = taken.splice(0, DROPPED_TOGETHER);
            const areStored = await archive.areStored(some.map(({ to }) => to));
            await archive.applyMessageChanges(
              some.filter((_, index) => areStored[index]).map(({ from }) => from),
            );
          }
        },
      };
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

/** UID and UIDVALIDITY aren't enough, because two folders may have the same UIDVALIDITY. */
function isSameLetter(stored: Pick<ArchiveSummary, 'messageId' | 'date' | 'size'>, listed: ArchiveSummary) {
  return stored.messageId === listed.messageId && stored.date === listed.date && stored.size === listed.size;
}
