/*
 * Reads and stores the notification settings for the operation table. Both directions go through
 * the shared rules together with the profile's accounts, so a reader gets a usable result even
 * when nothing is stored yet. A change is announced to the mailbox check and the announcements
 * only after it has been stored.
 */
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { NotificationPreferences } from '../../shared/notices/notification-preferences.ts';
import {
  checkNotificationPreferences,
  notificationPreferences,
} from '../../shared/notices/notification-preferences.ts';
import type { ProfileStore } from '../profile/profile-document.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    notificationPreferences?: NotificationPreferences;
  }
}

type Dependencies = ProfileStore & {
  /** Starts a new check of the mailboxes with the changed settings. */
  notificationsChanged: () => void;
  wakeAnnouncements: () => void;
};

export function createNotificationPreferenceOperations(dependencies: Dependencies) {
  const { load, mutate, notificationsChanged, wakeAnnouncements } = dependencies;
  return {
    async getNotificationPreferences() {
      const profile = await load();
      return notificationPreferences(profile.notificationPreferences, profile.accounts);
    },

    async setNotificationPreferences(input) {
      const stored = await mutate((profile) => {
        // Checked inside the change, so the accounts are those of the document being written and
        // not of an earlier load. If the check throws, `mutate` rejects and neither callback runs.
        profile.notificationPreferences = checkNotificationPreferences(input, profile.accounts);
        return profile.notificationPreferences;
      });
      notificationsChanged();
      wakeAnnouncements();
      return stored;
    },
  } satisfies Partial<OperationTable>;
}
