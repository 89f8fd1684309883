import type { ArchiveSummary } from '../../mail/mail-provider.ts';
import type { ArchivedRef, MailArchive } from '../store/mail-archive.ts';
import type { AccountNotes } from './account-notes.ts';
import type { FoundLetter } from './folder-scan.ts';

/** Whoever asks the archive meanwhile waits for so many, not for all. */
const DROPPED_TOGETHER = 512;

/**
 * Copies of folders that the server no longer lists. Mostly a folder has only got another name or place: while its new copy
 * is being made, the letters move there from the old one.
 */
export function createRemovedFolders(archive: MailArchive, notes: AccountNotes) {
  const pathsOf = async (accountId: string) => (await notes.read(accountId)).removedFolders ?? [];

  return {
    /** Called before the folders leave the stored list, so that nothing of them is left behind after a crash. */
    async note(accountId: string, paths: readonly string[]): Promise<void> {
      const removedFolders = [...new Set([...(await pathsOf(accountId)), ...paths])];
      await notes.change(accountId, { removedFolders });
    },

    /** Their letters, for one step through another folder. */
    async lettersFor(accountId: string, path: string) {
      // It may have got its old name back.
      const others = (await pathsOf(accountId)).filter((removed) => removed !== path);
      const taken: { from: ArchivedRef; to: ArchivedRef }[] = [];
      return {
        /** The stored letter for one that the server lists. */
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
        /** Deletes those that have got to their new folder. */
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

    /** Deletes what is left, but for folders that are back on the server. */
    async end(accountId: string, isListed: (path: string) => boolean): Promise<void> {
      const paths = await pathsOf(accountId);
      if (paths.length === 0) return;
      for (const path of paths) if (!isListed(path)) await archive.removeFolder(accountId, path);
      await notes.change(accountId, { removedFolders: [] });
    },
  };
}
export type RemovedFolders = ReturnType<typeof createRemovedFolders>;

/** Two folders may have the same UIDVALIDITY. */
function isSameLetter(stored: Pick<ArchiveSummary, 'messageId' | 'date' | 'size'>, listed: ArchiveSummary) {
  return stored.messageId === listed.messageId && stored.date === listed.date && stored.size === listed.size;
}
