import { expect, test } from 'vitest';
import type { ScheduledMailView } from '../../shared/compose/scheduled-mail.ts';
import { createLetterTroubles } from './letter-troubles.ts';

test('each failed letter is announced once; those from before the start are not', async () => {
  const notices: string[] = [];
  const notificationPreferences = { showPreview: true } as never;
  const reportTroubles = createLetterTroubles({
    load: async () => ({ accounts: [], notificationPreferences }),
    notify: async ({ body }) => void notices.push(body),
  });
  const letter = (subject: string, status: ScheduledMailView['status'], note = ''): ScheduledMailView => ({
    ...{ draftId: subject, subject, status, note, accountId: 'a', sendAt: '', hasDraft: true },
  });
  const shared = (...row: Parameters<typeof letter>): ScheduledMailView => ({
    ...{ ...letter(...row), operationId: row[0], shared: true },
  });

  // The sync service's letters are listed later.
  reportTroubles([letter('Старое здесь', 'attention'), letter('Смета', 'pending')], false);
  const before = [letter('Старое здесь', 'attention'), shared('Старое', 'rejected')];
  reportTroubles([...before, letter('Смета', 'sending'), shared('Счёт', 'sending')], true);
  for (let count = 0; count < 2; count += 1) {
    const late = letter('Поздно', 'pending', 'Письмо уйдёт, когда появится связь.');
    reportTroubles([...before, letter('Смета', 'attention'), shared('Счёт', 'rejected'), late], true);
  }
  const notToAll = [letter('Не всем', 'sent'), shared('Не всем с сервиса', 'sent')];
  const refused = notToAll.map((row) => ({ ...row, hasRefusedRecipients: true as const }));
  for (let count = 0; count < 2; count += 1) {
    reportTroubles([...before, letter('Всем', 'sent'), ...refused], true);
  }
  await expect.poll(() => notices).toEqual(['Смета', 'Счёт', 'Не всем', 'Не всем с сервиса']);
});
