import { expect, test } from 'vitest';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { createLetterTroubles } from './letter-troubles.ts';

test('a letter that the sync service could not send is announced once; what was there at the start is only marked', async () => {
  const notices: string[] = [];
  const notificationPreferences = { showPreview: true } as never;
  const { follow } = createLetterTroubles({
    load: async () => ({ accounts: [], notificationPreferences }),
    notify: async ({ body }) => void notices.push(body),
  });
  const letter = (subject: string, status: ScheduledMailView['status']): ScheduledMailView => ({
    draftId: subject,
    operationId: subject,
    accountId: 'a',
    subject,
    sendAt: '',
    status,
    hasDraft: true,
    shared: true,
  });
  const list = (schedulingEnabled: boolean, ...schedules: ScheduledMailView[]) =>
    follow({
      enabled: true,
      schedulingEnabled,
      managedImapScheduling: false,
      ids: [],
      drafts: [],
      schedules,
    });

  // The drafts are listed before the schedule.
  list(false);
  list(true, letter('Старое', 'rejected'), letter('Счёт', 'sending'));
  for (let count = 0; count < 2; count += 1) {
    list(true, letter('Старое', 'rejected'), letter('Счёт', 'rejected'), letter('Акт', 'sent'));
  }
  await expect.poll(() => notices).toEqual(['Счёт']);
});
