/*
 * Plays a signed-in client against the calendar routes and a simulated Google. Each test gets a
 * new service and user, while `google` is shared, so the tests use different addresses to keep
 * their events apart. Within a test the order matters, because the ids and versions from one
 * answer go into the next request.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { createGoogleServices } from '../google-services/google-services.ts';
import { lost } from '../stand-ins/plays.ts';
import { askSignedIn, type SignedIn } from './ask.ts';
import { connectGoogleCalendar } from './google-calendar.ts';

const PATH = '/v1/calendar/google';
const EMAIL = 'anna@gmail.com';
/**
 * The `<` and `&` are there on purpose: if text were escaped or stripped on its way to Google and
 * back, the comparisons with `meeting` would fail.
 */
const meeting = {
  title: 'Смета < свет',
  start: '2026-03-05T10:00:00.000Z',
  end: '2026-03-05T11:00:00.000Z',
  allDay: false,
  location: 'Круглый зал',
  description: 'Час & не больше',
};

/**
 * Only a placeholder for the types; `beforeEach` assigns the real members before a test reads
 * them.
 */
let { service, user, ask } = {} as SignedIn;
const google = createGoogleServices();
beforeEach(() => {
  ({ service, user, ask } = askSignedIn());
});

test('an event whose answer was lost is found by its operation id, and exists only once', async () => {
  expect(await ask(`GET ${PATH}/state`)).toMatchObject({ status: 'disconnected' });
  connectGoogleCalendar(user, google.calendars(EMAIL));
  const { eventConnectionId: connectionId } = await ask(`GET ${PATH}/state`);
  const operation = { connectionId, calendarId: EMAIL, operationId: randomUUID() };
  expect(await ask(`POST ${PATH}/create-status`, operation)).toMatchObject({ status: 'missing' });
  // `replace` changes only the first `05`, which is the day, so the event would end on 4 March, a
  // day before it starts. The refusal leaves the operation id unused for the proper attempt below.
  const faulty = { ...operation, event: { ...meeting, end: meeting.start.replace('05', '04') } };
  expect(await ask(`POST ${PATH}/create`, faulty)).toMatchObject({
    error: 'google_calendar_invalid_request',
  });

  const create = { ...operation, event: meeting, invitees: ['gleb@sever.example'] };
  // The client sees a failed request although the service has created the event.
  service.next(`POST ${PATH}/create`, lost);
  await expect(ask(`POST ${PATH}/create`, create)).rejects.toThrow('fetch failed');
  // The status is asked first, since a repeated `create` would make the event itself if the lost
  // request had not done so.
  for (const route of ['create-status', 'create']) {
    const body = route === 'create' ? create : operation;
    expect(await ask(`POST ${PATH}/${route}`, body)).toMatchObject({ status: 'created', event: meeting });
  }
  // The same operation id with another title is a conflict, not a second event.
  const other = { ...create, event: { ...meeting, title: 'Другое' } };
  expect(await ask(`POST ${PATH}/create`, other)).toMatchObject({
    error: 'google_calendar_operation_conflict',
  });
  const month = { month: '2026-03', refresh: true };
  const { events } = await ask(`POST ${PATH}/month`, month);
  // Of the lost request, its repetition and the conflicting one, only the first has added an
  // event.
  expect(events).toHaveLength(1);

  const { eventId, etag } = events[0].editRef;
  const change = { calendarId: EMAIL, eventId, etag, event: { ...meeting, title: 'Смета и свет' } };
  const changed = await ask(`POST ${PATH}/event`, change);
  expect(changed).toMatchObject({ title: 'Смета и свет', source: 'google' });
  // The same change fails the second time because its `etag` names the version before the first
  // change.
  expect(await ask(`POST ${PATH}/event`, change)).toMatchObject({ error: 'google_calendar_event_conflict' });
  // The reference comes from the changed event, as the one read with the month is outdated by now.
  const removal = { connectionId, calendarId: EMAIL, ...changed.deleteRef };
  expect(await ask(`DELETE ${PATH}/event`, removal)).toMatchObject({ status: 'deleted' });
  expect(await ask(`POST ${PATH}/delete-status`, removal)).toMatchObject({ status: 'deleted' });
  expect(await ask(`POST ${PATH}/month`, month)).toMatchObject({ events: [], stale: false });
  // The refusals provoked above don't count as malformed requests, which only a faulty client
  // would send.
  expect(service.malformed).toEqual([]);
});

test('an event that only gets another title keeps its notes with their links, however long they are', async () => {
  const calendars = google.calendars('nina@gmail.com');
  // The repeated word alone makes 2,700 characters, and the link is markup that an edit of plain
  // text could lose.
  const description = `<a href="https://stroy.example/plan">План</a> ${'подробно '.repeat(300)}`;
  const { id } = calendars.addEvent(calendars.primary, {
    summary: 'Осмотр',
    description,
    start: { dateTime: '2026-03-07T10:00:00Z' },
    end: { dateTime: '2026-03-07T11:00:00Z' },
  });
  connectGoogleCalendar(user, calendars);
  const { events } = await ask(`POST ${PATH}/month`, { month: '2026-03', refresh: false });
  const { title, start, end, allDay, location, description: shown, editRef } = events[0];
  // The notes go back just as the client was shown them. Only the title differs, so the stored
  // original must stay untouched, which the last line checks.
  const event = { title: `${title} дома`, start, end, allDay, location, description: shown };
  const change = { calendarId: 'nina@gmail.com', ...editRef, event };
  expect(await ask(`POST ${PATH}/event`, change)).toMatchObject({ title: 'Осмотр дома' });
  expect(calendars.primary.events.get(id)).toMatchObject({ summary: 'Осмотр дома', description });
});

test('an invitation can be answered, and connecting again makes a new connection', async () => {
  const calendars = google.calendars('vera@gmail.com');
  // Someone else is the organizer, so the account is merely a guest. As Google's end dates are
  // exclusive, the event fills 7 March only.
  calendars.addEvent(calendars.primary, {
    summary: 'Кино',
    start: { date: '2026-03-07' },
    end: { date: '2026-03-08' },
    organizer: { email: 'ilya@rom.example' },
    attendees: [{ email: 'vera@gmail.com' }],
  });
  connectGoogleCalendar(user, calendars);
  const { events, state } = await ask(`POST ${PATH}/month`, { month: '2026-03', refresh: false });
  // What remains besides the answer identifies the event and its version, as the request below
  // requires.
  const { responseStatus, ...version } = events[0].invitation;
  expect(responseStatus).toBe('needsAction');
  const answer = { calendarId: 'vera@gmail.com', ...version, responseStatus: 'accepted' };
  expect(await ask(`POST ${PATH}/event`, answer)).toMatchObject({
    invitation: { responseStatus: 'accepted' },
  });

  // The same calendars get a new connection id, so the id in `state` is outdated and creating with
  // it must fail.
  connectGoogleCalendar(user, calendars);
  const operation = { calendarId: 'vera@gmail.com', operationId: randomUUID(), event: meeting };
  const create = { ...operation, connectionId: state.eventConnectionId };
  expect(await ask(`POST ${PATH}/create`, create)).toMatchObject({
    error: 'google_calendar_connection_changed',
  });
});
