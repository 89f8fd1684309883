import type { MailArchiveSync } from './download/mail-archive-sync.ts';
import { combineArchiveStatus } from './store/combine-archive-status.ts';
import type { MailArchiveWorker } from './store/mail-archive-worker.ts';

type Dependencies = {
  imap: MailArchiveSync;
  gmail: MailArchiveWorker;
  /** Uses the stored profile. */
  isManagedGmail: (accountId: string) => boolean;
};

type JointSync = Required<MailArchiveWorker> & {
  /** Called when the account's connection or the sync session behind it has changed. */
  connectionChanged(accountId: string, managedGmail: boolean): void;
};

/** Combines both downloaders. Each account is handled by the one that fits it. */
export function createJointSync({ imap, gmail, isManagedGmail }: Dependencies): JointSync {
  const all = [imap, gmail];
  const ownOf = (accountId: string) => (isManagedGmail(accountId) ? gmail : imap);
  return {
    start() {
      for (const sync of all) sync.start();
    },
    async stop() {
      await Promise.all(all.map((sync) => sync.stop()));
    },
    wake(accountId, path, options) {
      const woken = accountId === undefined ? all : [ownOf(accountId)];
      for (const sync of woken) sync.wake(accountId, path, options);
    },
    status: async () => combineArchiveStatus(await Promise.all([imap.status(), gmail.status()])),
    async removeAccount(accountId) {
      // The account may have changed its type and have two copies. Wait for both before reporting a failure.
      const removals = await Promise.allSettled(all.map((sync) => sync.removeAccount(accountId)));
      for (const removal of removals) if (removal.status === 'rejected') throw removal.reason;
    },
    pauseChanged(paused) {
      for (const sync of all) sync.pauseChanged(paused);
    },
    invalidateFolderCatalog: (accountId, change) =>
      ownOf(accountId).invalidateFolderCatalog(accountId, change),
    changesSinceCatalog: (accountId) => ownOf(accountId).changesSinceCatalog?.(accountId) ?? [],
    isFolderCatalogInvalidated: (accountId) => ownOf(accountId).isFolderCatalogInvalidated(accountId),
    hasFreshFolderCatalog: (accountId) => ownOf(accountId).hasFreshFolderCatalog(accountId),
    folderCatalogAskedAt: (accountId) => ownOf(accountId).folderCatalogAskedAt?.(accountId),
    downloadAgain: (ref) => ownOf(ref.accountId).downloadAgain?.(ref),
    connectionChanged(accountId, managedGmail) {
      imap.connectionChanged(accountId);
      if (managedGmail) gmail.wake(accountId, undefined, { invalidate: true });
    },
  };
}
