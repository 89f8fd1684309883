/*
 * Runs the calendar sync against a simulated Google and checks how events are changed, answered,
 * created and deleted. Tests start either a read-only build or, through `startEditing`, one that
 * may write and keeps its creations in memory. Events are put straight into the simulated
 * calendar, and the tests then compare three things: what the sync returns, what the calendar
 * holds and which guests were notified. Lost or refused replies are queued just before the call
 * they should hit.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createGoogleServices, type GoogleServices } from '../../../tests/google-services/google-services.ts';
import {
  CALENDAR_LIST_SCOPE,
  READ_EVENTS_SCOPE,
  WRITE_EVENTS_SCOPE,
} from '../../../tests/google-services/sign-in.ts';
import { createSecretsInMemory } from '../../../tests/secrets-in-memory.ts';
import { lost, refused } from '../../../tests/stand-ins/plays.ts';
import { createVault } from '../../accounts/vault.ts';
import { createGoogleCalendarOAuth, type GoogleCalendarOAuth } from './google-calendar-sign-in.ts';
import { createGoogleCalendarSync } from './google-calendar-sync.ts';
import type { GoogleCalendarCreateRecord, GoogleCreateOperations } from './google-event-creation.ts';

const EMAIL = 'anna@gmail.com';
const MARCH = '2026-03';
const secrets = createSecretsInMemory();
const CONNECTION = randomUUID();
const OPERATION = randomUUID();
/**
 * The description contains `&`, `<` and `>`, so a created event equals this one only if the text
 * is escaped for Google and decoded again on the way back.
 */
const event = {
  title: 'Смета',
  start: '2026-03-05T10:00:00.000Z',
  end: '2026-03-05T11:00:00.000Z',
  allDay: false,
  location: '',
  description: 'Час & <не больше>',
};
/**
 * Well-formed, with a quoted etag, so it passes the input check and an attempt gets as far as the
 * refusal to edit.
 */
const ref = { calendarId: EMAIL, eventId: 'abc', etag: '"1"' };
const forbidden = 'Редактирование Google Календаря недоступно.';

let folder: string;
let google: GoogleServices;
// A new folder and a new Google for each test keep vaults, events and queued replies from leaking
// into the next one.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-google-'));
  google = createGoogleServices();
});
afterEach(async () => {
  await rm(folder, { recursive: true });
  // Fails a test whose own expectations passed if the simulated Google noted a malformed request.
  // The folder is removed first, so this failure leaves nothing on disk.
  expect(google.malformed).toEqual([]);
});

/** Records creations in memory. */
function createMemory(): GoogleCreateOperations & { records: Map<string, GoogleCalendarCreateRecord> } {
  const records = new Map<string, GoogleCalendarCreateRecord>();
  return {
    records,
    // Looks up by operation id alone and ignores the binding, so a refusal of another connection
    // has to come from the sync itself.
    read: async ({ operationId }) => records.get(operationId),
    async claim({ operationId }) {
      const known = records.get(operationId);
      // A repeated claim gets a copy with `claimed: false`, which stops the caller from sending
      // the request again. The stored record stays as it is.
      if (known) return { ...known, claimed: false };
      // Google's event ids allow no hyphens. The remaining 32 hexadecimal digits are within its
      // permitted characters.
      const id = randomUUID().replaceAll('-', '');
      const record = { claimed: true, id, marker: id, status: 'pending' as const, createdAt: Date.now() };
      records.set(operationId, record);
      return record;
    },
    async finish({ id }, status) {
      // Records are keyed by operation id, which a record does not contain, so the matching one is
      // found by its event id.
      for (const record of records.values()) if (record.id === id) record.status = status;
    },
  };
}

/**
 * The vault paths depend only on the folder, so a second call within a test opens what the first
 * one saved, like a restart of the program.
 */
function start(oauth: GoogleCalendarOAuth, createOperations?: GoogleCreateOperations) {
  const vault = (name: string) => createVault({ path: join(folder, name), secrets });
  return createGoogleCalendarSync({
    vault: vault('google-calendar.vault'),
    cacheVault: vault('google-calendar-cache.vault'),
    oauth,
    fetchImpl: google.fetch,
    getGmailClientIds: async () => [],
    ...(createOperations && { createOperations }),
  });
}

/** The sign-in of this build, which only requests reading. */
function ordinarySignIn(): GoogleCalendarOAuth {
  const { clientId, clientSecret } = google.addClient(7001);
  const env = {
    VELMORA_GOOGLE_CALENDAR_CLIENT_ID: clientId,
    VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET: clientSecret,
  };
  return createGoogleCalendarOAuth({ fetchImpl: google.fetch, openExternal: google.openBrowser, env });
}

/** A computer with the right to change events. */
async function startEditing({ canEdit = true } = {}) {
  const scopes = [CALENDAR_LIST_SCOPE, READ_EVENTS_SCOPE, WRITE_EVENTS_SCOPE];
  // Used for both sign-in and refresh, so a renewed token carries the same `canEdit` as the first
  // one.
  const grant = () => ({ ...google.lendToken(EMAIL, { scopes }), canEdit });
  const signIn = ordinarySignIn();
  const oauth: GoogleCalendarOAuth = {
    ...signIn,
    configured: true,
    clientId: 'editor',
    editingEnabled: true,
    authorize: async () => ({ ...grant(), sub: '1', email: EMAIL, clientId: 'editor', refreshToken: 'r' }),
    refresh: async () => grant(),
  };
  const memory = createMemory();
  const calendar = start(oauth, memory);
  /** The same computer with a read-only build. */
  const restartReading = () => start({ ...oauth, editingEnabled: false });
  const calendars = google.calendars(EMAIL);
  // Connecting comes before selecting, since the calendars belong to the connected account. The
  // connection id is needed for creations and deletions.
  const { eventConnectionId: connectionId = '' } = await calendar.connect({ edit: true });
  await calendar.select([EMAIL]);
  const operation = { connectionId, calendarId: EMAIL, operationId: OPERATION };
  return { ...calendar, calendars, connectionId, operation, memory, restartReading };
}
/**
 * Bypasses the sync, as if the event had been made elsewhere. Members in `more` replace the
 * defaults, including the times.
 */
const addEvent = (more = {}) => {
  const calendars = google.calendars(EMAIL);
  const times = { start: { dateTime: event.start }, end: { dateTime: event.end } };
  return calendars.addEvent(calendars.primary, { summary: 'Смета', ...times, ...more });
};

test('a build without editing refuses all changes at Google, after checking the input', async () => {
  const calendar = start(ordinarySignIn());
  await calendar.connect();
  await calendar.select([EMAIL]);
  const operation = { connectionId: CONNECTION, calendarId: EMAIL, operationId: OPERATION };
  const deletion = { ...ref, connectionId: CONNECTION };
  // Pairs each call with a part of the expected message. Bad input must give its own message even
  // in this build, which shows that input is checked before the right to edit.
  const attempts: [() => Promise<unknown>, string][] = [
    [() => calendar.connect({ edit: true }), forbidden],
    [() => calendar.updateEvent({ ...ref, event }), forbidden],
    [
      () => calendar.updateEvent({ ...ref, event: { ...event, end: event.start, allDay: true } }),
      'дату события',
    ],
    [() => calendar.updateEvent({ ...ref, etag: 'W/"1"', event }), 'Проверьте событие Google Календаря.'],
    [() => calendar.respondToEvent({ ...ref, responseStatus: 'accepted' }), forbidden],
    [() => calendar.respondToEvent({ ...ref, responseStatus: 'maybe' as never }), 'Выберите ответ'],
    [() => calendar.createEvent({ ...operation, event }), forbidden],
    [() => calendar.createEvent({ ...operation, event: { ...event, id: '1' } as never }), 'Проверьте поля'],
    [() => calendar.createEvent({ ...operation, operationId: '1', event }), 'Проверьте операцию'],
    [() => calendar.createEvent({ ...operation, event, invitees: ['a@b'] }), 'Проверьте адреса'],
    [() => calendar.createEvent({ ...operation, event, invitees: ['a@b.ru', ' A@b.ru'] }), 'один раз'],
    [() => calendar.createStatus(operation), forbidden],
    [() => calendar.createStatus({ ...operation, connectionId: '1' }), 'Проверьте календарь Google.'],
    [() => calendar.deleteEvent(deletion), forbidden],
    [() => calendar.deleteStatus(deletion), forbidden],
  ];
  for (const [attempt, text] of attempts) await expect(attempt()).rejects.toThrow(text);
  const { canEdit, canEnableEditing, supportsEventWrites, eventConnectionId } = await calendar.getState();
  expect([canEdit, canEnableEditing, supportsEventWrites, eventConnectionId]).toEqual(
    Array(4).fill(undefined),
  );
  // With editing enabled, an event like this one would get an `editRef`.
  addEvent();
  expect((await calendar.refreshMonth(MARCH)).events[0]).not.toHaveProperty('editRef');
});

test('an edit sends only changed fields, and only if the event is still as the user saw it', async () => {
  const calendar = await startEditing();
  const guests = [{ email: 'boris@example.org' }];
  // Only the start has a time zone, so the test can see whether it outlives a move.
  const times = { start: { dateTime: event.start, timeZone: 'Europe/Moscow' }, end: { dateTime: event.end } };
  const { id } = addEvent({ ...times, description: 'Час &amp; <b>не</b> больше', attendees: guests });
  const [shown] = (await calendar.refreshMonth(MARCH)).events;
  const { editRef, deleteRef, title, start, end, allDay, location, description } = shown ?? {};
  expect([editRef?.eventId, deleteRef?.eventId]).toEqual([id, id]);
  const known = { title, start, end, allDay, location, description } as typeof event;
  const change = { calendarId: EMAIL, eventId: id, etag: editRef?.etag ?? '' };

  // Nothing differs from the shown event, so the patch is empty and no guest is notified.
  expect(await calendar.updateEvent({ ...change, event: known })).toEqual(shown);
  expect(calendar.calendars.notified).toEqual([]);
  const moved = {
    ...known,
    title: 'Смета 2',
    start: '2026-03-06T10:00:00.000Z',
    end: '2026-03-06T11:00:00.000Z',
  };
  expect(await calendar.updateEvent({ ...change, event: moved })).toMatchObject(moved);
  // The bold markup survives because the description was not part of the patch, and the start
  // keeps its zone although the new time is given in UTC.
  expect(calendar.calendars.primary.events.get(id)).toMatchObject({
    summary: 'Смета 2',
    description: 'Час &amp; <b>не</b> больше',
    start: { dateTime: moved.start, timeZone: 'Europe/Moscow' },
  });
  expect(calendar.calendars.notified).toEqual([{ eventId: id, guests: ['boris@example.org'] }]);
  // The move gave the event a new version, so the next edit needs the current etag.
  const { etag = '' } = calendar.calendars.primary.events.get(id) ?? {};
  // The end of a whole-day event is exclusive, so these dates cover just 7 March.
  const wholeDay = { ...moved, allDay: true, start: '2026-03-07', end: '2026-03-08' };
  expect(await calendar.updateEvent({ ...change, etag, event: wholeDay })).toMatchObject(wholeDay);
  expect(calendar.calendars.primary.events.get(id)?.start).toEqual({ date: '2026-03-07', dateTime: null });
  // The stored month still has the former version of the event.
  expect(await calendar.getMonth(MARCH)).toMatchObject({ events: [], stale: true });
  // `change` still holds the etag from before both edits, so the edit must be refused instead of
  // overwriting them.
  await expect(calendar.updateEvent({ ...change, event: known })).rejects.toMatchObject({
    code: 'GOOGLE_CALENDAR_EDIT_CONFLICT',
  });
});

test("an answer to an invitation changes only the user's own status and is sent once", async () => {
  const calendar = await startEditing();
  // The organizer has to be somebody else, otherwise the event offers no invitation to answer.
  const organizer = { email: 'boris@example.org' };
  const attendees = [{ email: EMAIL, responseStatus: 'needsAction' }, { email: 'gleb@example.org' }];
  const { id, etag } = addEvent({ organizer, attendees });
  const own = addEvent();
  const answer = { calendarId: EMAIL, eventId: id, etag, responseStatus: 'accepted' as const };
  const { invitation } = await calendar.respondToEvent(answer);
  expect(invitation).toMatchObject({ responseStatus: 'accepted' });
  expect(calendar.calendars.primary.events.get(id)?.attendees).toMatchObject([
    { email: EMAIL, responseStatus: 'accepted' },
    { email: 'gleb@example.org' },
  ]);
  // Repeats the answer with the etag that the first one returned. The status is already
  // `accepted`, so the patch is empty, and the equal invitation, etag included, shows that no new
  // version arose.
  const again = { ...answer, etag: invitation?.etag ?? '' };
  expect((await calendar.respondToEvent(again)).invitation).toEqual(invitation);
  // This event has no guest list, so there is no entry of the user's to answer for.
  const refusal = calendar.respondToEvent({ ...answer, eventId: own.id, etag: own.etag });
  await expect(refusal).rejects.toThrow('Ответить можно только на своё приглашение');
});

test('an event is created only once if the answer is lost, and not at all if Google refuses it', async () => {
  const { operation, calendars, ...calendar } = await startEditing();
  expect(await calendar.createStatus(operation)).toEqual({ status: 'missing' });
  // The user's own address is refused before the operation is claimed, so the same operation id
  // can still be used below.
  await expect(calendar.createEvent({ ...operation, event, invitees: [EMAIL] })).rejects.toThrow(
    'свой адрес',
  );
  const invitees = ['boris@example.org'];
  google.next('POST /calendars/{id}/events', lost);
  // The event does get created, but the caller can't know it. A failure without one of the
  // rejecting status codes is recorded as `unknown`, not as `rejected`.
  expect(await calendar.createEvent({ ...operation, event, invitees })).toEqual({ status: 'unknown' });
  const created = { status: 'created', event };
  // The operation id is already claimed, so nothing is posted. The event is looked up by its
  // recorded id and recognised by its marker.
  expect(await calendar.createEvent({ ...operation, event, invitees })).toMatchObject(created);
  expect(await calendar.createStatus(operation)).toMatchObject(created);
  // One event and one notification after two calls prove that the second call did not post again.
  expect([calendars.primary.events.size, calendars.notified.length]).toEqual([1, 1]);

  // A new operation id is needed, because the former one would just report the event already
  // created.
  const other = { ...operation, operationId: randomUUID() };
  google.next('POST /calendars/{id}/events', refused(400));
  expect(await calendar.createEvent({ ...other, event })).toEqual({ status: 'rejected' });
  // The recorded rejection is final and is returned without asking Google.
  expect(await calendar.createStatus(other)).toEqual({ status: 'rejected' });
  // The same operation under another connection is refused, not reported as `missing`, which would
  // suggest that it had not been created.
  const elsewhere = { ...operation, connectionId: randomUUID() };
  await expect(calendar.createStatus(elsewhere)).rejects.toMatchObject({
    code: 'GOOGLE_CALENDAR_CONNECTION_CHANGED',
  });
});

test('only the organizer can delete an event, and the result can be checked later', async () => {
  const { connectionId, ...calendar } = await startEditing();
  const refOf = ({ id, etag }: { id: string; etag: string }) => ({
    ...{ connectionId, calendarId: EMAIL, eventId: id, etag },
  });
  const foreign = refOf(addEvent({ organizer: { email: 'boris@example.org' } }));
  await expect(calendar.deleteEvent(foreign)).rejects.toThrow('Удалить событие может его организатор.');
  const own = refOf(addEvent());
  expect(await calendar.deleteStatus(own)).toEqual({ status: 'present' });
  // The deletion takes effect and only its reply is lost, so the call reports `unknown` and the
  // later check finds the event gone.
  google.next('DELETE /calendars/{id}/events/{event}', lost);
  expect(await calendar.deleteEvent(own)).toEqual({ status: 'unknown' });
  expect(await calendar.deleteStatus(own)).toEqual({ status: 'deleted' });
  // This id was not used before. An event that Google doesn't have counts as deleted, whatever the
  // reason.
  expect(await calendar.deleteStatus({ ...own, eventId: 'gone' })).toEqual({ status: 'deleted' });
});

test('without permission to edit, neither the connection nor stored events offer editing', async () => {
  // The refusal comes from connecting inside `startEditing`, because the sign-in returns a token
  // without the right to edit.
  await expect(startEditing({ canEdit: false })).rejects.toThrow(
    'Google не подтвердил право редактирования.',
  );
  const calendar = await startEditing();
  addEvent();
  await calendar.refreshMonth(MARCH);
  // Reads the saved month without refreshing it, so the result depends on what was stored and on
  // the rights of the build that reads it.
  const saved = async ({ getMonth }: Pick<typeof calendar, 'getMonth'>) => {
    const { editRef, deleteRef } = (await getMonth(MARCH)).events[0] ?? {};
    return [editRef, deleteRef].map(Boolean);
  };
  expect(await saved(calendar)).toEqual([true, true]);
  // The read-only build opens the same vaults, in which the event was saved with both references.
  // They have to be withheld on reading, not just when a month is fetched.
  expect(await saved(calendar.restartReading())).toEqual([false, false]);
});
