import { isRecord } from '../../../shared/records.ts';
import type { ArchiveSummary } from '../../mail/mail-provider.ts';
import type { MailArchive, RawLetter } from '../store/mail-archive.ts';
import { intactRecord } from './intact-record.ts';

/**
 * Copies of folders that the server no longer lists. Mostly a folder has only got another name or place: as long as its new
 * copy is being made, the letters are taken from the old one.
 */
export function createRemovedFolders(archive: MailArchive) {
  async function pathsOf(accountId: string): Promise<string[]> {
    const note = await intactRecord(archive.getSyncCheckpoint(accountId));
    return isRecord(note) && Array.isArray(note.removedFolders) ? note.removedFolders : [];
  }

  return {
    /** Called before the folders leave the stored list, so that nothing of them is left behind after a crash. */
    async note(accountId: string, paths: readonly string[]): Promise<void> {
      const removedFolders = [...new Set([...(await pathsOf(accountId)), ...paths])];
      await archive.setSyncCheckpoint(accountId, { removedFolders });
    },

    /** Returns a function that finds the stored letter for one that the server lists. */
    async lettersOf(accountId: string): Promise<(listed: ArchiveSummary) => Promise<RawLetter | null>> {
      const paths = await pathsOf(accountId);
      return async (listed) => {
        for (const folder of paths) {
          const ref = { ...listed, folder };
          const stored = await archive.get(ref);
          if (stored && isSameLetter(stored, listed)) return archive.openRawWithSize(ref);
        }
        return null;
      };
    },

    /** Deletes them, but for those that are back on the server. */
    async end(accountId: string, isListed: (path: string) => boolean): Promise<void> {
      const paths = await pathsOf(accountId);
      if (paths.length === 0) return;
      for (const path of paths) if (!isListed(path)) await archive.removeFolder(accountId, path);
      await archive.setSyncCheckpoint(accountId, null);
    },
  };
}
export type RemovedFolders = ReturnType<typeof createRemovedFolders>;

/** Two folders may have the same UIDVALIDITY. */
function isSameLetter(stored: Pick<ArchiveSummary, 'messageId' | 'date' | 'size'>, listed: ArchiveSummary) {
  return stored.messageId === listed.messageId && stored.date === listed.date && stored.size === listed.size;
}
