import { needsLook, type ScheduledMailView, scheduleRowKey } from '../../shared/compose/scheduled-mail.ts';
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import { notificationText } from './notification-text.ts';
import { isQuietNow } from './quiet-now.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  notify(notice: { title: string; body: string }): Promise<void>;
};

/** Tells of scheduled letters that didn't leave, or may not have. The schedule shows them, too. */
export function createLetterTroubles({ load, notify }: Dependencies) {
  /** What the last look has found. At the first one, letters are only marked. */
  let last: { inTrouble: Set<string>; withService: boolean } | undefined;

  /** As new mail is told: without the subject where that is not wanted, and not at night. */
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

  /** Gets all letters of the schedule. Without the service, its own are missing. */
  return (letters: readonly ScheduledMailView[], withService: boolean): void => {
    // One that waits for the line still leaves by itself.
    const inTrouble = letters.filter((letter) => needsLook(letter) && letter.status !== 'pending');
    for (const letter of inTrouble) {
      const wasListed = letter.shared ? last?.withService : last;
      if (wasListed && !last?.inTrouble.has(scheduleRowKey(letter))) void announce(letter).catch(() => {});
    }
    last = { inTrouble: new Set(inTrouble.map(scheduleRowKey)), withService };
  };
}
