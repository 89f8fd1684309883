/*
 * Checks that creating Google events survives lost answers, page reloads and a change of user, and
 * that bad guest lists are refused. A fake bridge stands in for the global `velmora`; its create
 * call fails by default, so `create` leaves an unconfirmed creation behind. Calling `open` again
 * builds new stores while the pending list lives outside them, which imitates a reload. Messages
 * sent to the month are collected in `told`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { createGoogleCalendar } from './google-calendar.ts';
import { createGoogleCreations } from './google-creations.ts';
import { parseAttendeeEmails } from './invitees.ts';
import { pendingCreatesFor, setPendingCreatesOwner } from './pending-creates.ts';

const CONNECTION = '11111111-1111-4111-8111-111111111111';
/**
 * `eventConnectionId` is what later appears as the `connectionId` of a pending creation, and
 * `syncOwner` matches the owner set before each test.
 */
const state: GoogleCalendarState = {
  ...{ status: 'connected', source: 'sync', syncOwner: 'anna', email: 'anna@gmail.com' },
  calendars: [{ id: 'c', name: 'Работа', timeZone: '', primary: true, canEdit: true }],
  ...{ selectedIds: ['c'], canEdit: true, supportsEventWrites: true, eventConnectionId: CONNECTION },
};
const event = { start: '2026-03-05T10:00:00.000Z' };
let bridge: Record<string, ReturnType<typeof vi.fn>>;
let told: string[];

// The rejection carries no known error code, so the creation is neither confirmed nor dropped.
// Tests that need another outcome override single mocks after this setup.
beforeEach(() => {
  bridge = {
    getGoogleCalendarMonth: vi.fn(async () => ({ state, events: [], stale: false })),
    refreshGoogleCalendar: vi.fn(async () => ({ state, events: [], stale: false })),
    createGoogleCalendarEvent: vi.fn(async () => Promise.reject(new Error('lost'))),
    getGoogleCalendarCreateStatus: vi.fn(async () => ({ status: 'created', event })),
  };
  vi.stubGlobal('velmora', bridge);
  told = [];
  setPendingCreatesOwner('anna');
});
// The pending owner is kept outside the stores and would outlast a test, so it is reset together
// with the global.
afterEach(() => {
  setPendingCreatesOwner(undefined);
  vi.unstubAllGlobals();
});

/** Opens the calendar as after a reload of the page. */
async function open() {
  // `refresh` loads once without the listeners of `follow`, for which the fake bridge has no
  // methods. The wait is needed because `choose` takes the connection from the loaded state.
  const google = createGoogleCalendar('2026-03');
  google.refresh();
  await vi.waitFor(() => expect(google.get().result).toBeDefined());
  return createGoogleCreations({
    ...{ google, syncOwner: 'anna', month: () => '2026-03' },
    created: (_, notice) => told.push(notice),
    refused: (error) => told.push(error),
  });
}
/**
 * The order matters: `choose` needs an open editor, and `save` returns without sending if no
 * calendar is chosen.
 */
async function create(creations: Awaited<ReturnType<typeof open>>) {
  creations.openNew();
  creations.choose('c');
  const { editor } = creations.get();
  if (editor) creations.change({ form: { ...editor.form, title: 'Смета' }, invitees: 'gleb@sever.example' });
  await creations.save();
}
/**
 * Takes the argument list of one mock call and reads the id from its first argument.
 */
const idOf = ([request]: unknown[]) => (request as { operationId: string }).operationId;

// The failed save puts its error in the store, so `told` holds only the success found by the
// check. The single create call proves that checking doesn't send the event again.
test('an event whose answer was lost is found after a reload and not created again', async () => {
  await create(await open());
  const [pending] = pendingCreatesFor('anna');
  expect(pending).toMatchObject({ connectionId: CONNECTION, calendarId: 'c' });
  const later = await open();
  const [known] = later.get().pending;
  if (known) await later.check(known);
  expect([told, pendingCreatesFor('anna'), later.get().pending]).toEqual([
    ['Событие добавлено в Google Календарь'],
    [],
    [],
  ]);
  expect(bridge.createGoogleCalendarEvent).toHaveBeenCalledTimes(1);
});

// The second page has no kept form, so `openPending` sets `checked` and leaves `editor` empty.
// With no form to show the error in, it must reach `refused`.
test('if a check finds that Google refused an event, the month shows it', async () => {
  await create(await open());
  bridge.getGoogleCalendarCreateStatus?.mockResolvedValue({ status: 'rejected' });
  const later = await open();
  const [known] = later.get().pending;
  if (known) {
    later.openPending(known);
    await later.check(known);
  }
  expect(later.get()).toMatchObject({ checked: undefined, pending: [] });
  expect(told).toEqual([expect.stringContaining('Google отклонил создание события')]);
});

// After the reload the request itself is gone, so `repeat` opens a form instead of sending. `save`
// then finds the pending entry by calendar and connection and reuses its id, which is why both
// calls carry the same one.
test('an event that never reached the service is sent again with the same id', async () => {
  const first = await open();
  await create(first);
  bridge.getGoogleCalendarCreateStatus?.mockResolvedValue({ status: 'missing' });
  const later = await open();
  const [known] = later.get().pending;
  if (!known) throw new Error('The creation was forgotten');
  await later.check(known);
  later.repeat(known);
  expect(later.get()).toMatchObject({ refill: known.operationId, editor: { chosen: { calendarId: 'c' } } });
  bridge.createGoogleCalendarEvent?.mockResolvedValueOnce({ status: 'created', event });
  await later.save();
  const ids = bridge.createGoogleCalendarEvent?.mock.calls.map(idOf);
  expect(ids).toEqual([known.operationId, known.operationId]);
  expect(told).toHaveLength(1);
});

// Switching back is part of the check: the entries must be gone, not merely hidden while the other
// user is signed in.
test('another user never sees pending events of the first one', async () => {
  await create(await open());
  setPendingCreatesOwner('boris');
  setPendingCreatesOwner('anna');
  expect(pendingCreatesFor('anna')).toEqual([]);
});

// The rows cover a duplicate that differs only in case, the account's own address, a domain
// without a dot, and 21 addresses against the limit of 20.
test.each([
  ['a@b.ru, A@b.ru', 'Уберите повторяющиеся адреса'],
  ['Anna@gmail.com', 'Уберите повторяющиеся адреса'],
  ['gleb@sever', 'Укажите до 20 адресов'],
  [Array.from({ length: 21 }, (_, index) => `p${index}@b.ru`).join(' '), 'Укажите до 20 адресов'],
])('the guests "%s" are refused', (text, message) => {
  // Text made up only of separators means no guests and is no error.
  expect(() => parseAttendeeEmails(text, 'anna@gmail.com')).toThrow(message);
  expect(parseAttendeeEmails(' , ;', 'anna@gmail.com')).toEqual([]);
});
