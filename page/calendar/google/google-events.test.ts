/*
 * Runs the events store together with the real calendar store against a stubbed desktop bridge.
 * The setup loads a month holding version "2" and then opens version "1", so both tests start from
 * an event older than the one the bridge returns. They follow an unconfirmed deletion and a
 * conflicting edit to their end.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GoogleCalendarEvent, GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { createGoogleCalendar, type GoogleCalendar } from './google-calendar.ts';
import { createGoogleEvents, type GoogleEvents } from './google-events.ts';

const CONNECTION = '11111111-1111-4111-8111-111111111111';
const state: GoogleCalendarState = {
  ...{ status: 'connected', source: 'sync', syncOwner: 'anna', email: 'anna@gmail.com' },
  calendars: [{ id: 'c', name: 'Работа', timeZone: '', primary: true, canEdit: true }],
  ...{ selectedIds: ['c'], canEdit: true, supportsEventWrites: true, eventConnectionId: CONNECTION },
};
/**
 * Only the etag differs between versions. The event id stays 'e', so removals of two versions
 * count as the same event.
 */
const version = (etag: string) => ({ eventId: 'e', etag });
/**
 * The title carries the etag, which lets assertions tell which version reached the form or the
 * month.
 */
const event = (etag: string): GoogleCalendarEvent => ({
  ...{ id: 'google-1', source: 'google', calendarId: 'c', calendarName: 'Работа', title: `Смета ${etag}` },
  ...{ start: '2026-03-05T10:00:00.000Z', end: '2026-03-05T11:00:00.000Z', allDay: false },
  ...{ location: '', description: '', editRef: version(etag), deleteRef: version(etag) },
});
const failure = (code: string) => ({ name: 'VelmoraDraftError', code, message: code });

let bridge: Record<string, ReturnType<typeof vi.fn>>;
let events: GoogleEvents;
let told: string[];
let google: GoogleCalendar;
beforeEach(async () => {
  // `stale: false` matters: `freshMonth` throws on a stale answer, and no test could then load a
  // current version.
  const answer = { state, events: [event('"2"')], stale: false };
  // These are the default answers; tests override single calls with the `Once` mocks. The update
  // returns version "3" moved from March to April, so a save also has to switch the month.
  bridge = {
    getState: vi.fn(async () => ({ sync: { connected: true, email: 'anna' } })),
    onAccountsChanged: vi.fn(() => () => {}),
    getGoogleCalendarMonth: vi.fn(async () => answer),
    refreshGoogleCalendar: vi.fn(async () => answer),
    deleteGoogleCalendarEvent: vi.fn(async () => ({ status: 'unknown' })),
    getGoogleCalendarDeleteStatus: vi.fn(async () => ({ status: 'present' })),
    updateGoogleCalendarEvent: vi.fn(async () => ({ ...event('"3"'), start: '2026-04-05T10:00:00.000Z' })),
  };
  vi.stubGlobal('velmora', bridge);
  told = [];
  google = createGoogleCalendar('2026-03');
  google.refresh();
  // `refresh` is not awaited, and `open` copies the target and connection from the calendar state,
  // so the month must have loaded first.
  await vi.waitFor(() => expect(google.get().result).toBeDefined());
  events = createGoogleEvents({
    ...{ google, month: () => '2026-03', tell: (notice) => told.push(notice) },
    // Keeps the year and month only: '2026-04-05T10:00:00.000Z' is recorded as '2026-04'.
    changed: (start, notice) => told.push(`${start.slice(0, 7)} ${notice}`),
  });
  events.open(event('"1"'));
});
afterEach(() => vi.unstubAllGlobals());

test("an unconfirmed deletion is checked before it is repeated with the event's current version", async () => {
  events.askToRemove();
  await events.continueRemoval();
  expect(events.get().removal?.phase).toBe('check');
  // Going back drops the question but keeps the event open and the deletion listed as unconfirmed.
  // Asking again therefore starts at 'check', and the next step reads the status instead of
  // deleting.
  events.back();
  events.askToRemove();
  await events.continueRemoval();
  expect(events.get().removal?.phase).toBe('present');
  await events.continueRemoval();
  expect(events.get().removal).toMatchObject({ phase: 'confirm', input: version('"2"') });
  bridge.deleteGoogleCalendarEvent?.mockResolvedValueOnce({ status: 'deleted' });
  await events.continueRemoval();
  expect([told, events.get().opened, events.get().unconfirmed]).toEqual([
    ['Событие удалено из Google Календаря'],
    undefined,
    [],
  ]);
  // One call for the unknown result and one for the confirmed repeat; the status check between
  // them deleted nothing.
  expect(bridge.deleteGoogleCalendarEvent).toHaveBeenCalledTimes(2);
});

test('an event changed elsewhere can be saved only after loading its current version', async () => {
  bridge.updateGoogleCalendarEvent?.mockRejectedValueOnce(failure('google_calendar_event_conflict'));
  events.edit();
  await events.save();
  // The second save returns early because the conflict has set `needsFresh`, so the bridge sees
  // one call.
  await events.save();
  expect([events.get().needsFresh, bridge.updateGoogleCalendarEvent?.mock.calls.length]).toEqual([true, 1]);
  await events.openFresh();
  expect(events.get().form?.title).toBe('Смета "2"');
  // From here month requests never settle, so the title with "3" can only come from `showChanged`.
  bridge.getGoogleCalendarMonth?.mockReturnValue(new Promise(() => {}));
  await events.save();
  expect(bridge.updateGoogleCalendarEvent?.mock.lastCall?.[0]).toMatchObject(version('"2"'));
  expect(told).toEqual(['2026-04 Событие изменено']);
  // The month shows the change before the service has answered.
  expect(google.get().result?.answer.events).toMatchObject([{ title: 'Смета "3"' }]);
});
