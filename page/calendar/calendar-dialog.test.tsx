/*
 * Drives the whole calendar dialog in a browser, against a bridge whose answers each test scripts.
 * The helper `open` renders the dialog at 5 March 2026, and each test calls the returned `end`
 * when it is done. Where the order of answers matters, the test holds promises open and settles
 * them itself. Rows are found by their accessible names and checked for focus and position.
 */
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import type {
  GoogleCalendarMonthResult,
  GoogleCalendarState,
} from '../../shared/calendar/google-calendar.ts';
import { expectAccessible } from '../testing/expect-accessible.ts';
import { openSharedDocument, scriptedBridge } from '../testing/scripted-bridge.ts';
import { WorkspaceContext } from '../workspace/workspace.ts';
import CalendarDialog from './calendar-dialog.tsx';

/**
 * The id doubles as the title, so rows can be found by it. The event lasts until the 28th of its
 * month: "2026-03-10" is cut to "2026-03-" and gets "28".
 */
const event = (id: string, day: string): ListedCalendarEvent => ({
  ...{ id, title: id, start: day, end: `${day.slice(0, 8)}28`, allDay: true },
  ...{ location: '', description: '' },
});
/**
 * One selected, editable calendar, whose id 'c' is the calendarId of the Google events below.
 */
const googleState: GoogleCalendarState = {
  ...{ status: 'connected', source: 'sync', syncOwner: 'anna', canEdit: true, selectedIds: ['c'] },
  calendars: [{ id: 'c', name: 'Работа', timeZone: '', primary: true, canEdit: true }],
};
const button = (name: string | RegExp) => page.getByRole('button', { name });

/**
 * The fixed start makes the dialog open in March 2026, whatever the date of the test run.
 */
async function open(served: Partial<DesktopBridge>) {
  const { workspace, end } = await openSharedDocument(scriptedBridge([], served));
  const onClose = vi.fn();
  await render(
    <WorkspaceContext value={workspace}>
      <CalendarDialog workspace={workspace} request={{ initialStart: '2026-03-05' }} onClose={onClose} />
    </WorkspaceContext>,
  );
  return { onClose, end };
}

test('a month shows known events while the service is loading or failing', async () => {
  // One open answer per month, so that the test can settle them after the month has changed.
  const answers = new Map<string, PromiseWithResolvers<ListedCalendarEvent[]>>();
  const { end } = await open({
    async listCalendarEvents({ month, cacheOnly }) {
      // The cache answers at once, with the month in the title; the full request stays open until
      // the test settles it.
      if (cacheOnly) return [event(`Здесь в ${month}`, `${month}-10`)];
      const answer = Promise.withResolvers<ListedCalendarEvent[]>();
      answers.set(month, answer);
      return answer.promise;
    },
  });
  await expect.element(button(/Здесь в 2026-03/)).toBeVisible();
  await expect.element(button('Закрыть')).toHaveFocus();
  // From the close button, two Tabs pass the previous-month button and reach the next-month one.
  await userEvent.keyboard('{Tab}{Tab}{Enter}');
  await expect.element(button(/Здесь в 2026-04/)).toBeVisible();

  // March answers while April is on screen, so its event must not appear. April's own failure must
  // leave the cached event in place.
  answers.get('2026-03')?.resolve([event('Опоздало', '2026-03-10')]);
  answers.get('2026-04')?.reject(new Error('Не удалось подключиться к общему календарю.'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('Не удалось подключиться');
  await expect.element(button(/Здесь в 2026-04/)).toBeVisible();
  // query() doesn't wait. The alert awaited above shows that the later of the two answers has
  // already been handled.
  expect(button(/Опоздало/).query()).toBeNull();
  end();
});

test('an event can be moved to another month by keyboard, and Escape goes back one step at a time', async () => {
  // Stands in for the store: saving replaces the event, and listing returns it only for the month
  // in which it starts. After the move, only April has it.
  let stored = event('Отпуск', '2026-03-10');
  const saveCalendarEvent = vi.fn(async (input) => {
    stored = { ...input };
    return stored;
  });
  const { onClose, end } = await open({
    listCalendarEvents: async ({ month }) => (stored.start.startsWith(month) ? [stored] : []),
    saveCalendarEvent,
  });
  await button(/Отпуск/).click();
  await page.getByLabelText('Начало').fill('2026-04-30');
  await userEvent.keyboard('{Enter}');
  // The name begins with the day, which each row carries as visually hidden text.
  await expect.element(button(/чт, 30 апреля.*Отпуск/)).toHaveFocus();
  await expectAccessible();
  // The event keeps its length: 10 to 28 March is 18 days, and 18 days after 30 April is 18 May.
  // `base` holds the event as it was before the edit.
  expect(saveCalendarEvent).toHaveBeenCalledWith({
    ...event('Отпуск', '2026-04-30'),
    end: '2026-05-18',
    base: expect.objectContaining({ start: '2026-03-10' }),
  });

  // The focused row opens its form. The first Escape leaves the form and the second closes the
  // calendar.
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByLabelText('Название')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect.element(button(/Отпуск/)).toHaveFocus();
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
  end();
});

test('Escape returns from the form of a Google event to its row', async () => {
  const own = { source: 'google', calendarId: 'c', calendarName: 'Работа' } as const;
  // The `source` field is what makes the agenda treat this as a Google event.
  const smeta = { ...event('Смета', '2026-03-10'), ...own, editRef: { eventId: 'e', etag: '"1"' } };
  const month = async () => ({ state: googleState, events: [smeta], stale: false });
  const { end } = await open({
    listCalendarEvents: async () => [],
    ...{ getGoogleCalendarMonth: month, refreshGoogleCalendar: month },
    updateGoogleCalendarEvent: async () => smeta,
  });
  await button(/Смета/).click();
  await button('Редактировать событие').click();
  await expect.element(page.getByLabelText('Название')).toHaveFocus();
  // One Escape is enough, although the form was reached through a separate edit button.
  await userEvent.keyboard('{Escape}');
  await expect.element(button(/Смета/)).toHaveFocus();
  end();
});

test('a new event shows no earlier error, and Escape during saving loses no text', async () => {
  // Typed `never`, because this save is only ever rejected.
  const save = Promise.withResolvers<never>();
  const stored: ListedCalendarEvent[] = [];
  const { end } = await open({
    listCalendarEvents: async () => stored,
    // The failing import supplies the earlier error that the new event must not show.
    importCalendarFile: async () => Promise.reject(new Error('Файл изменился. Откройте его заново.')),
    async saveCalendarEvent(input) {
      // The title decides the outcome: this one hangs until the test rejects it, others are stored
      // at once.
      if (input.title === 'Смета') return save.promise;
      stored.push({ ...input, id: 'new' });
      return { ...input, id: 'new' };
    },
  });
  await button('Импорт .ics').click();
  await expect.element(page.getByRole('alert')).toBeVisible();
  await button('Новое событие').click();
  expect(page.getByRole('alert').query()).toBeNull();
  const title = page.getByLabelText('Название');
  await title.fill('Смета');
  // Escape is pressed while the save is still open, so the form must stay and keep its text.
  await userEvent.keyboard('{Enter}{Escape}');
  save.reject(new Error('Календарь вмещает до 500 событий.'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('до 500 событий');
  await expect.element(title).toHaveValue('Смета');
  // With the save settled, Escape does leave the form. The focus must be back on the new-event
  // button, because the next Enter relies on it.
  await userEvent.keyboard('{Escape}');
  expect(page.getByRole('alert').query()).toBeNull();

  // A saved event gets the focus.
  await userEvent.keyboard('{Enter}Договор{Enter}');
  await expect.element(button(/Договор/)).toHaveFocus();
  end();
});

test('Home and End reach the first and last event of a long month, and the focus follows a moved event', async () => {
  // 27 days of 70 events make 1,890 rows. 70 is more than the agenda's block size of 60, so no day
  // fits in one block.
  const days = Array.from({ length: 27 }, (_, index) => `2026-03-${String(index + 1).padStart(2, '0')}`);
  // The full stop after the number keeps "№1." from also matching "№10.", since a string name
  // matches any part.
  let events = days.flatMap((day) =>
    Array.from({ length: 70 }, (_, index) => event(`${day} №${index + 1}.`, day)),
  );
  const { end } = await open({
    listCalendarEvents: async () => events,
    async saveCalendarEvent(input) {
      const saved = { ...input, id: String(input.id) };
      events = [...events.filter(({ id }) => id !== saved.id), saved];
      return saved;
    },
    importCalendarFile: async () => ({ added: 3, duplicates: 0, skipped: 0, series: 0, limited: false }),
  });
  // The 280 events of the four days before it must not keep the requested day out of view.
  await expect.element(button('2026-03-05 №1.')).toBeInViewport({ ratio: 1 });
  await button('2026-03-05 №35.').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(button('2026-03-05 №35.')).toHaveFocus();
  await userEvent.keyboard('{End}');
  await expect.element(button('2026-03-27 №70.')).toHaveFocus();
  await expect.element(button('2026-03-27 №70.')).toBeInViewport({ ratio: 1 });
  // The list is scrolled to its end, yet the notice must be fully visible.
  await button('Импорт .ics').click();
  await expect
    .element(page.getByRole('status').filter({ hasText: 'Добавлено' }))
    .toBeInViewport({ ratio: 1 });
  // The import button took the focus. Opening and leaving an event returns it to the list, where
  // Home is handled.
  await button('2026-03-27 №70.').click();
  await userEvent.keyboard('{Escape}');
  await userEvent.keyboard('{Home}');
  await expect.element(button('2026-03-01 №1.')).toHaveFocus();

  await userEvent.keyboard('{Enter}');
  await page.getByLabelText('Начало').fill('2026-03-24');
  await userEvent.keyboard('{Enter}');
  // The row now stands under 24 March, while its title still names the 1st. The focus has to find
  // it among the later days.
  await expect.element(button(/24 марта.*2026-03-01 №1\./)).toHaveFocus();
  end();
});

test("the calendar stays at its day when Google's events load above it, unless the user has scrolled", async () => {
  const own = { source: 'google', calendarId: 'c', calendarName: 'Работа' } as const;
  // These 40 rows on 1 March land above the 5th, at which the calendar opens.
  const lessons = Array.from({ length: 40 }, (_, index) => ({
    ...event(`Урок ${index}.`, '2026-03-01'),
    ...own,
  }));
  // Releases the answers in the order of the calls: first the month, then its refresh.
  const answers: (() => void)[] = [];
  const month = (events: typeof lessons) =>
    new Promise<GoogleCalendarMonthResult>((resolve) => {
      answers.push(() => resolve({ state: googleState, events, stale: false }));
    });
  const { end } = await open({
    listCalendarEvents: async () => [event('Сегодня', '2026-03-05'), event('Потом', '2026-03-20')],
    getGoogleCalendarMonth: () => month(lessons),
    refreshGoogleCalendar: () => month(lessons.slice(0, 30)),
  });
  // "Весь день" tells the event's row from the button of the month bar that is also called
  // "Сегодня".
  const today = button(/Сегодня.*Весь день/);
  await expect.element(today).toBeInViewport();
  answers.shift()?.();
  await expect.element(button(/Урок 39/)).toBeInTheDocument();
  await expect.element(today).toBeInViewport({ ratio: 1 });

  const body = document.querySelector('.modal-body');
  // Moves the list as a user would, away from the position that the agenda remembers.
  body?.scrollTo(0, 0);
  answers.shift()?.();
  // The refresh brings only lessons 0 to 29, so the loss of number 39 shows that it has been
  // drawn. Only then does an unchanged position prove anything.
  await expect.element(button(/Урок 39/)).not.toBeInTheDocument();
  expect(body?.scrollTop).toBe(0);
  end();
});
