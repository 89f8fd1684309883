import type { MailArchiveStatus } from '../../shared/archive/operations.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { UserError } from '../../shared/user-error.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

type Dependencies = Pick<ProfileStore, 'mutate'> & {
  /** Copies of opened messages, encrypted on this computer. */
  offlineMail?: {
    /** Fails when nothing can be encrypted here. */
    ensureAvailable(): Promise<void>;
    clear(): Promise<void>;
  };
  archiveSync?: { pauseChanged(paused: boolean): void; status(): Promise<MailArchiveStatus> };
};

/** What of the mail is kept on this computer. Offers only what this build can keep. */
export function createArchivePreferenceOperations({ mutate, offlineMail, archiveSync }: Dependencies) {
  return {
    ...(offlineMail && {
      async setOfflineReading(enabled: boolean) {
        if (typeof enabled !== 'boolean') throw new UserError('Некорректная настройка офлайн-чтения.');
        if (enabled) await offlineMail.ensureAvailable();
        await mutate((profile) => {
          profile.offlineReading = enabled;
        });
        if (!enabled) await offlineMail.clear();
      },
    }),
    ...(archiveSync && {
      async setMailArchivePaused(paused: boolean) {
        if (typeof paused !== 'boolean') throw new UserError('Некорректная настройка паузы архива.');
        await mutate((profile) => {
          profile.mailArchivePaused = paused;
        });
        archiveSync.pauseChanged(paused);
        return archiveSync.status();
      },
    }),
  } satisfies OperationTable;
}
