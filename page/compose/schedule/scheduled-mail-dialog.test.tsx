/*
 * Plays through one conflict in a real browser: the user types a new time while the letter's
 * schedule changes elsewhere. The scripted bridge serves one mutable letter, and raising its
 * revision stands for the other device. The steps depend on their order: open, type, change, fail
 * to save, take over the new revision, save again.
 */
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { ScheduledMailView } from '../../../shared/compose/scheduled-mail.ts';
import { UserError } from '../../../shared/user-error.ts';
import { toLocalDateTimeInput } from '../../kit/controls/local-date-time.ts';
import { openSharedDocument, scriptedBridge } from '../../testing/scripted-bridge.ts';
import ScheduledMailDialog from './scheduled-mail-dialog.tsx';

const HOUR = 3_600_000;
/**
 * At 10:20 UTC, `inHours(5)` gives 15:00. Whole hours survive the way through the field's text,
 * while lost seconds would break the comparison at the end.
 */
const inHours = (hours: number) => new Date(Math.floor(Date.now() / HOUR + hours) * HOUR);
const button = (name: string) => page.getByRole('button', { name, exact: true });

test('a letter that another device has moved meanwhile keeps the time typed here until the user decides', async () => {
  const letter: ScheduledMailView = {
    ...{ draftId: 'd', accountId: 'a', subject: 'Смета', status: 'pending', note: '', hasDraft: true },
    ...{ sendAt: inHours(5).toISOString(), scheduleRevision: 1 },
    ...{ shared: true, operationId: 'job', revision: 3 },
  };
  // Accepts just the revision that the letter has now, and otherwise fails with the code that
  // `run` treats as a conflict.
  const rescheduleScheduledMail = vi.fn<DesktopBridge['rescheduleScheduledMail']>(async (change) => {
    if (change.scheduleRevision === letter.scheduleRevision) return;
    throw new UserError('Черновик изменён.', { code: 'draft_conflict' });
  });
  // Hands out a copy, so raising the revision below doesn't alter the row that the dialog already
  // holds.
  const listScheduledMail = async () => [{ ...letter }];
  const { workspace, end } = await openSharedDocument(
    scriptedBridge([], { listScheduledMail, rescheduleScheduledMail }),
  );
  const { unmount } = await render(
    <ScheduledMailDialog workspace={workspace} request={{}} onClose={() => {}} />,
  );

  await button('Изменить время').click();
  const field = page.getByLabelText('Новое время отправки');
  const typed = toLocalDateTimeInput(inHours(9));
  await field.fill(typed);
  letter.scheduleRevision = 2;
  await button('Сохранить время').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Расписание изменилось. Проверьте');
  // After the conflict the list was reloaded: it has revision 2, the form still has 1.
  await expect.element(button('Сохранить время')).toBeDisabled();
  await expect.element(field).toHaveValue(typed);

  // This is the edit button under its other label. It keeps the typed text and moves the form to
  // revision 2.
  await button('Обновить расписание для правки').click();
  await button('Сохранить время').click();
  await expect.element(field).not.toBeInTheDocument();
  expect(rescheduleScheduledMail.mock.lastCall?.[0]).toEqual({
    ...{ draftId: 'd', sendAt: inHours(9).toISOString(), scheduleRevision: 2 },
    ...{ operationId: 'job', revision: 3 },
  });
  await unmount();
  end();
});
