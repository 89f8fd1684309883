import { needsLook, type ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { isQuietTime, notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import type { ProfileStore } from '../profile/profile-document.ts';
import type { SharedDraftState } from '../state-snapshot.ts';
import { notificationText } from './notification-text.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  notify(notice: { title: string; body: string }): Promise<void>;
};

/** Tells of scheduled letters that didn't leave, or may not have. The schedule shows them, too. */
export function createLetterTroubles({ load, notify }: Dependencies) {
  /** Of the letters that the sync service sends. What is found at first is only marked. */
  let known: Set<string | undefined> | undefined;

  /** As new mail is told: without the subject where that is not wanted, and not at night. */
  async function announce({ subject }: Pick<ScheduledMailView, 'subject'>): Promise<void> {
    const { notificationPreferences: stored, accounts } = await load();
    const preferences = notificationPreferences(stored, accounts);
    if (isQuietTime(preferences, new Date())) return;
    const body = preferences.showPreview ? notificationText(subject) : '';
    await notify({
      title: 'Проверьте запланированное письмо',
      body: body || 'Откройте «Запланировано»',
    });
  }
  const tell = (letter: Pick<ScheduledMailView, 'subject'>) => void announce(letter).catch(() => {});

  return {
    tell,
    /** Whenever the letters on the service were listed. */
    follow({ schedulingEnabled, schedules }: SharedDraftState): void {
      const inTrouble = schedules.filter(needsLook);
      for (const letter of inTrouble) if (known?.has(letter.operationId) === false) tell(letter);
      known = schedulingEnabled ? new Set(inTrouble.map(({ operationId }) => operationId)) : undefined;
    },
  };
}
