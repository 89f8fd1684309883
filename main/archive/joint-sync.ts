import type { MailArchiveSync } from './download/mail-archive-sync.ts';
import { combineArchiveStatus } from './store/combine-archive-status.ts';
import type { MailArchiveWorker } from './store/mail-archive-worker.ts';

type Dependencies = {
  imap: MailArchiveSync;
  gmail: MailArchiveWorker;
  /** By the profile as it is stored. */
  isManagedGmail: (accountId: string) => boolean;
  /** Whether another copy stands in for the one that is being downloaded. */
  hasStandIn: (accountId: string) => boolean;
};

type JointSync = Required<MailArchiveWorker> & {
  /** The account's connection, or the sync session behind it, is another one now. */
  connectionChanged(accountId: string, managedGmail: boolean): void;
};

/** Both downloaders as one: each account is looked after by its own. */
export function createJointSync({ imap, gmail, isManagedGmail, hasStandIn }: Dependencies): JointSync {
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
      // What the mailbox was before may have left a copy too. Each must have ended before a failure is told.
      const removals = await Promise.allSettled(all.map((sync) => sync.removeAccount(accountId)));
      for (const removal of removals) if (removal.status === 'rejected') throw removal.reason;
    },
    pauseChanged(paused) {
      for (const sync of all) sync.pauseChanged(paused);
    },
    invalidateFolderCatalog: (accountId) => ownOf(accountId).invalidateFolderCatalog(accountId),
    // Its folders count only while the mail server can't be asked.
    isFolderCatalogInvalidated: (accountId) =>
      hasStandIn(accountId) || ownOf(accountId).isFolderCatalogInvalidated(accountId),
    hasFreshFolderCatalog: (accountId) => ownOf(accountId).hasFreshFolderCatalog(accountId),
    folderCatalogAskedAt: (accountId) => ownOf(accountId).folderCatalogAskedAt?.(accountId),
    downloadAgain(ref) {
      // The mail server has another letter under this number.
      if (!hasStandIn(ref.accountId)) ownOf(ref.accountId).downloadAgain?.(ref);
    },
    connectionChanged(accountId, managedGmail) {
      imap.connectionChanged(accountId);
      if (managedGmail) gmail.wake(accountId, undefined, { invalidate: true });
    },
  };
}
