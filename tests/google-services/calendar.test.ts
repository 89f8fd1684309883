/*
 * Runs the calendar endpoints through a client that sends request lines, while the tests fill and
 * inspect the stored calendars directly. Each test calls `connected`, which creates new services,
 * a token and a client, so the tests hand no services on to one another. Replies are compared with
 * what was stored, and refusals arrive as replies with a `status`. Requests that a correct client
 * would not send are collected in `google.malformed`, which some tests expect to be empty and the
 * last one counts.
 */
import { expect, test } from 'vitest';
import { lost } from '../stand-ins/plays.ts';
import { client } from './ask.ts';
import { createGoogleServices } from './google-services.ts';
import { CALENDAR_LIST_SCOPE, READ_EVENTS_SCOPE, WRITE_EVENTS_SCOPE } from './sign-in.ts';

const EMAIL = 'anna@gmail.com';
const MARCH = 'timeMin=2026-03-01T00:00:00.000Z&timeMax=2026-04-01T00:00:00.000Z';
const LISTING = `${MARCH}&singleEvents=true&showDeleted=false&timeZone=UTC`;

/**
 * The token can list calendars and read events. A test that changes events has to pass
 * WRITE_EVENTS_SCOPE as well.
 */
function connected(...more: string[]) {
  const google = createGoogleServices();
  const calendars = google.calendars(EMAIL);
  const scopes = [CALENDAR_LIST_SCOPE, READ_EVENTS_SCOPE, ...more];
  const { accessToken } = google.lendToken(EMAIL, { scopes });
  return { google, calendars, ask: client(google, 'calendar', accessToken) };
}

const at = (dateTime: string) => ({ dateTime });
/**
 * Sorted by title, because the replies are ordered by id. The default covers a reply without
 * `items`, since empty lists are left out.
 */
const titles = ({ items = [] }: { items?: { summary: string }[] }) =>
  items.map(({ summary }) => summary).sort();

test('a month contains overlapping events and the occurrences of series, but nothing cancelled', async () => {
  const { google, calendars, ask } = connected();
  const { primary } = calendars;
  const add = (summary: string, start: string, end: string) =>
    calendars.addEvent(primary, { summary, start: at(start), end: at(end) });
  // Ends exactly at `timeMin` and is therefore outside the month; the next event ends one second
  // later and is inside.
  add('ends as it begins', '2026-02-28T22:00:00Z', '2026-03-01T00:00:00Z');
  add('reaches in', '2026-02-28T22:00:00Z', '2026-03-01T00:00:01Z');
  // Begins exactly at `timeMax`, which is already outside.
  add('begins as it ends', '2026-04-01T00:00:00Z', '2026-04-01T01:00:00Z');
  calendars.deleteEvent(primary, add('cancelled', '2026-03-02T10:00:00Z', '2026-03-02T11:00:00Z').id);
  // Midnight of 1 April in Moscow is still March in London.
  calendars.addEvent(primary, { summary: 'day', start: { date: '2026-04-01' }, end: { date: '2026-04-02' } });
  const weekly = { summary: 'weekly', recurrence: ['RRULE:FREQ=WEEKLY;COUNT=3'] };
  const times = { start: at('2026-03-20T10:00:00+03:00'), end: at('2026-03-20T11:00:00+03:00') };
  // 10:00 at +03:00 is 07:00 in UTC. The third occurrence falls on 3 April, so the month shows
  // "weekly" twice, and the series itself must not appear as a third.
  const starts = ['2026-03-20T07:00:00Z', '2026-03-27T07:00:00Z', '2026-04-03T07:00:00Z'];
  calendars.addSeries(primary, { ...weekly, ...times }, starts);

  const path = `GET /calendars/${encodeURIComponent(EMAIL)}/events?${LISTING}`;
  const month = await ask(path);
  expect(titles(month)).toEqual(['day', 'reaches in', 'weekly', 'weekly']);
  // The series lasts an hour, so the occurrence that begins at 07:00 has to end at 08:00, in UTC
  // and without a fraction.
  expect(
    month.items.find(({ recurringEventId }: { recurringEventId?: string }) => recurringEventId),
  ).toMatchObject({ start: { dateTime: '2026-03-20T07:00:00Z' }, end: { dateTime: '2026-03-20T08:00:00Z' } });
  // Four events with three to a page give one full page with a token and a second page with a
  // single event and no token.
  const first = await ask(`${path}&maxResults=3`);
  const second = await ask(`${path}&maxResults=3&pageToken=${first.nextPageToken}`);
  expect([...titles(first), ...titles(second)].sort()).toEqual(titles(month));
  expect(second.nextPageToken).toBeUndefined();
  expect(google.malformed).toEqual([]);
});

test('only readable calendars are listed, and one that is no longer shared is not found', async () => {
  const { calendars, ask } = connected();
  const work = calendars.addCalendar({ summary: 'Работа', accessRole: 'reader' });
  const busy = calendars.addCalendar({ summary: 'Занятость', accessRole: 'freeBusyReader' });
  const { items } = await ask(
    'GET /users/me/calendarList?minAccessRole=reader&showHidden=true&fields=items(id)',
  );
  // The primary calendar and `work`; `busy` is missing because its role is below reader.
  expect(items).toHaveLength(2);
  expect(await ask(`GET /calendars/${busy.id}/events?${LISTING}`)).toMatchObject({
    accessRole: 'freeBusyReader',
  });
  calendars.removeCalendar(work.id);
  expect(await ask(`GET /calendars/${work.id}/events?${LISTING}`)).toMatchObject({ status: 404 });
});

test('an event is created once under its id, and changed only in its latest version', async () => {
  const { google, calendars, ask } = connected(WRITE_EVENTS_SCOPE);
  const path = `/calendars/${encodeURIComponent(EMAIL)}/events`;
  const times = { start: at('2026-03-05T10:00:00Z'), end: at('2026-03-05T11:00:00Z') };
  const event = { id: 'abc123', summary: 'Смета', ...times, attendees: [{ email: 'gleb@sever.example' }] };
  // The first request stores the event, but its answer gets lost. The client sees only a failed
  // fetch, and repeating the request with the same id gives 409 instead of a second event.
  google.next('POST /calendars/{id}/events', lost);
  await expect(ask(`POST ${path}?sendUpdates=all`, event)).rejects.toThrow('fetch failed');
  expect(await ask(`POST ${path}?sendUpdates=all`, event)).toMatchObject({ status: 409 });
  // Two requests were sent, but the guest was notified once, because the refused repetition
  // notifies nobody.
  expect(calendars.notified).toEqual([{ eventId: 'abc123', guests: ['gleb@sever.example'] }]);

  const { etag } = await ask(`GET ${path}/abc123`);
  const rename = (version: string) =>
    ask(`PATCH ${path}/abc123?sendUpdates=none`, { summary: 'Смета и свет' }, { 'If-Match': version });
  // The first change gives the event a new etag. Repeating it with the old one is refused with
  // 412, and the deletion below has to send the etag from `renamed`.
  const renamed = await rename(etag);
  expect(renamed).toMatchObject({ summary: 'Смета и свет' });
  expect(await rename(etag)).toMatchObject({ status: 412 });
  expect(await ask(`DELETE ${path}/abc123?sendUpdates=all`, undefined, { 'If-Match': renamed.etag })).toEqual(
    {
      status: 204,
    },
  );
  // A deleted event can still be fetched by its id and is then marked as cancelled.
  expect(await ask(`GET ${path}/abc123`)).toMatchObject({ status: 'cancelled' });
  expect(google.malformed).toEqual([]);
});

test('an answer to an invitation leaves the other guests as they are', async () => {
  const { calendars, ask } = connected(WRITE_EVENTS_SCOPE);
  const gleb = { email: 'gleb@sever.example', responseStatus: 'accepted' };
  const { id, etag } = calendars.addEvent(calendars.primary, {
    start: { date: '2026-03-05' },
    end: { date: '2026-03-06' },
    organizer: { email: gleb.email },
    attendees: [gleb, { email: EMAIL, responseStatus: 'needsAction' }],
  });
  // Contains only the person's own entry. `attendeesOmitted` says that the list is incomplete, so
  // Gleb must stay in the event with his "accepted".
  const answer = { attendeesOmitted: true, attendees: [{ email: EMAIL, responseStatus: 'declined' }] };
  const path = `/calendars/${encodeURIComponent(EMAIL)}/events/${id}`;
  expect(await ask(`PATCH ${path}?sendUpdates=none`, answer, { 'If-Match': etag })).toMatchObject({
    attendees: [gleb, { email: EMAIL, responseStatus: 'declined', self: true }],
  });
});

test('a change without write access and unsupported parameters are malformed', async () => {
  const { google, ask } = connected();
  const path = `/calendars/${encodeURIComponent(EMAIL)}/events`;
  await ask(`POST ${path}?sendUpdates=none`, {});
  // `replace` with a text changes only the first "true", which belongs to `singleEvents`; the
  // listing accepts no other value there.
  await ask(`GET ${path}?${LISTING.replace('true', 'false')}`);
  // `syncToken` is not among the parameters of the listing.
  await ask(`GET ${path}?${LISTING}&syncToken=x`);
  expect(google.malformed).toHaveLength(3);
});
