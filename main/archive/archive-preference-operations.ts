/*
 * Handles the switches and commands for offline reading and the mail archive. Both switches accept
 * only real booleans, checked at run time before anything changes, and are stored in the profile
 * through `mutate`. The remaining work is handed to the offline store and the archive worker.
 */
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { MailArchiveWorker } from './store/mail-archive-worker.ts';
import type { OfflineMail } from './store/offline-mail.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    mailArchivePaused?: boolean;
    /**
     * Offline reading counts as on only when this is exactly `true`, so a profile without the
     * field has it off.
     */
    offlineReading?: boolean;
  }
}

type Dependencies = ProfileStore & {
  /** Encrypted local copies of opened messages. */
  offlineMail: Pick<OfflineMail, 'ensureAvailable' | 'list' | 'clear'>;
  archiveSync: Pick<MailArchiveWorker, 'status' | 'wake'>;
  /** Deletes the remaining local data of removed accounts. */
  clearRemovedArchives: () => Promise<void>;
  /** Lets passwords be tried again that servers have refused. */
  forgetRefusedSignIns: () => void;
};

export function createArchivePreferenceOperations(dependencies: Dependencies) {
  const { load, mutate, offlineMail, archiveSync, clearRemovedArchives, forgetRefusedSignIns } = dependencies;
  return {
    async setOfflineReading(enabled) {
      if (typeof enabled !== 'boolean') throw new UserError('Некорректная настройка офлайн-чтения.');
      // Runs before the setting is stored. If it throws, the profile stays as it was.
      if (enabled) await offlineMail.ensureAvailable();
      await mutate((profile) => {
        profile.offlineReading = enabled;
      });
      // Runs after the setting is stored. If the deletion fails, `listOfflineMessages` already
      // returns an empty list.
      if (!enabled) await offlineMail.clear();
    },
    async listOfflineMessages() {
      const { accounts, offlineReading } = await load();
      return offlineReading === true ? offlineMail.list(new Set(accounts.map(({ id }) => id))) : [];
    },
    clearOfflineMessages: () => offlineMail.clear(),
    async setMailArchivePaused(paused) {
      if (typeof paused !== 'boolean') throw new UserError('Некорректная настройка паузы архива.');
      await mutate((profile) => {
        profile.mailArchivePaused = paused;
      });
      return archiveSync.status();
    },
    getMailArchiveStatus: () => archiveSync.status(),
    async retryMailArchive() {
      // Comes before the wake-up, so that the retry can use those passwords again.
      forgetRefusedSignIns();
      archiveSync.wake(undefined, undefined, { retryFailures: true });
      // Not awaited, and a rejection is ignored, so the retry neither waits for this cleanup nor
      // fails with it.
      clearRemovedArchives().catch(() => {});
    },
  } satisfies Partial<OperationTable>;
}
