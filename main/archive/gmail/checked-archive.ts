import type { MailArchive } from '../store/mail-archive.ts';

/** Returns an archive that calls `check` before every change. `check` throws if the account has changed. */
export function checkedArchive(archive: MailArchive, check: () => Promise<void>): MailArchive {
  const checked =
    <Args extends unknown[], Result>(change: (...args: Args) => Promise<Result>) =>
    async (...args: Args): Promise<Result> => {
      await check();
      return change(...args);
    };
  return {
    ...archive,
    setSyncCheckpoint: checked(archive.setSyncCheckpoint),
    replaceFolders: checked(archive.replaceFolders),
    setFolder: checked(archive.setFolder),
    put: checked(archive.put),
    patch: checked(archive.patch),
    applyMessageChanges: checked(archive.applyMessageChanges),
    markScanSeen: checked(archive.markScanSeen),
    pruneUnseen: checked(archive.pruneUnseen),
    pruneEpochs: checked(archive.pruneEpochs),
    removeUnlisted: checked(archive.removeUnlisted),
  };
}
