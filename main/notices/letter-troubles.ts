import { needsLook, type ScheduledMailView, scheduleRowKey } from '../../shared/compose/scheduled-mail.ts';
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { notificationText } from './notification-text.ts';
import { isQuietNow } from './quiet-now.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  notify(notice: { title: string; body: string }): Promise<void>;
};

/** Notifies about scheduled letters that have not reached everybody, or may not have. */
export function createLetterTroubles({ load, notify }: Dependencies) {
  /** The result of the last call. The first call only records letters, without notifications. */
  let last: { inTrouble: Set<string>; withService: boolean } | undefined;

  /** Follows the settings for new mail: no subject if that is switched off, and nothing during quiet hours. */
  async function announce({ subject }: ScheduledMailView): Promise<void> {
    const { notificationPreferences: stored, accounts } = await load();
    const preferences = notificationPreferences(stored, accounts);
    if (isQuietNow(preferences)) return;
    const body = preferences.showPreview ? notificationText(subject) : '';
    await notify({
      title: 'Проверьте запланированное письмо',
      body: body || 'Откройте «Запланировано»',
    });
  }

  /** Expects all scheduled letters. `withService` is false if the sync service's letters are missing. */
  return (letters: readonly ScheduledMailView[], withService: boolean): void => {
    // A pending letter is tried again by itself: it waits for a connection, or its server has refused it for now.
    const inTrouble = letters.filter(
      (letter) => letter.hasRefusedRecipients || (needsLook(letter) && letter.status !== 'pending'),
    );
    for (const letter of inTrouble) {
      const wasListed = letter.shared ? last?.withService : last;
      if (wasListed && !last?.inTrouble.has(scheduleRowKey(letter))) void announce(letter).catch(() => {});
    }
    last = { inTrouble: new Set(inTrouble.map(scheduleRowKey)), withService };
  };
}
