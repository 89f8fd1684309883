/*
 * Describes the calendar API as a table of endpoints, each with its scopes, parameters, reply
 * members and answer. The two listings filter the stored items, sort them by id, cut one page and
 * convert its items for the reply. Parameters with unexpected values throw `MalformedRequest`, so
 * a mistake in the client is not mistaken for an ordinary refusal. The endpoints that change
 * events are merged in from `eventChangeEndpoints` and work with the same context.
 */
import { MalformedRequest } from '../stand-ins/forms.ts';
import { eventChangeEndpoints } from './calendar-changes.ts';
import { type GoogleCalendar, type GoogleCalendars, type GoogleEvent, momentOf } from './calendar-store.ts';
import type { Call, Chapter } from './chapter.ts';
import { eventShape } from './event-shape.ts';
import type { Shape } from './field-mask.ts';
import type { Grant } from './grants.ts';
import type { Pages } from './pages.ts';
import { CALENDAR_LIST_SCOPE, READ_EVENTS_SCOPE, WRITE_EVENTS_SCOPE } from './sign-in.ts';

/** The context of an endpoint besides the request: the calendars of the access token's owner. */
export type CalendarCall = { calendars: GoogleCalendars; pages: Pages; grant: Grant };

/**
 * The roles that may see event details. "freeBusyReader" is absent, so such a calendar is not
 * listed and its events come back as an empty list.
 */
const READABLE = ['reader', 'writerWithoutPrivateAccess', 'writer', 'owner'];

const entry: Shape = {
  id: true,
  summary: true,
  summaryOverride: true,
  timeZone: true,
  primary: true,
  accessRole: true,
  deleted: true,
};
/**
 * Leaves out the stored events, which are not part of a calendar's entry in a reply.
 */
const entryOf = ({ events: _, ...calendar }: GoogleCalendar) => calendar;

/** Returns the events that end after `timeMin` and begin before `timeMax`. Of a series, only the occurrences. */
function eventsBetween(calendar: GoogleCalendar, query: URLSearchParams): GoogleEvent[] {
  // Both comparisons below are strict: an event that ends at `timeMin` or begins at `timeMax` is
  // left out, while one that overlaps the range by a second is included.
  const [from, until] = [momentParameter(query, 'timeMin'), momentParameter(query, 'timeMax')];
  return [...calendar.events.values()].filter(
    ({ status, start, end, recurrence }) =>
      status !== 'cancelled' &&
      !recurrence &&
      momentOf(end, calendar) > from &&
      momentOf(start, calendar) < until,
  );
}

/**
 * The pattern requires seconds and an offset, which `Date.parse` alone would not. `Date.parse` in
 * turn rejects what fits the pattern but is no date, such as month 13. A missing parameter counts
 * as empty text and fails as well.
 */
function momentParameter(query: URLSearchParams, name: string): number {
  const value = query.get(name) ?? '';
  const isMoment = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/.test(value);
  if (!isMoment || Number.isNaN(Date.parse(value))) throw new MalformedRequest(`${name} is "${value}"`);
  return Date.parse(value);
}

/**
 * A missing parameter is null and so differs from every expected text.
 */
function requireParameters(query: URLSearchParams, expected: Record<string, string>) {
  for (const [name, value] of Object.entries(expected)) {
    if (query.get(name) !== value) throw new MalformedRequest(`${name} is not ${value}`);
  }
}

/** Writes times as the service does: with seconds but no fraction. */
function inUtc({ start, end, ...event }: GoogleEvent): GoogleEvent {
  // "2026-03-20T10:00:00+03:00" becomes "2026-03-20T07:00:00.000Z" and, without the fraction,
  // "2026-03-20T07:00:00Z". A time with only a `date` stays as it is, because a whole day has no
  // offset to convert.
  const written = ({ dateTime, ...time }: GoogleEvent['start']) =>
    dateTime ? { ...time, dateTime: new Date(dateTime).toISOString().replace(/\.\d+/, '') } : time;
  return { ...event, start: written(start), end: written(end) };
}

export const calendarChapter: Chapter<CalendarCall> = {
  base: 'https://www.googleapis.com/calendar/v3',
  scopes: [READ_EVENTS_SCOPE, WRITE_EVENTS_SCOPE],
  endpoints: {
    'GET /users/me/calendarList': {
      scopes: [CALENDAR_LIST_SCOPE],
      parameters: ['minAccessRole', 'showHidden', 'maxResults', 'pageToken'],
      needs: ['maxResults', 'fields'],
      reply: { items: entry, nextPageToken: true },
      answer({ calendars, pages, query }) {
        requireParameters(query, { minAccessRole: 'reader', showHidden: 'true' });
        const all = [...calendars.list.values()].filter(({ accessRole }) => READABLE.includes(accessRole));
        const { page, nextPageToken } = pages.cut({ ...inOrder(all), query, defaultSize: 100, maxSize: 250 });
        return { items: page.map(entryOf), nextPageToken };
      },
    },

    'GET /users/me/calendarList/{id}': {
      scopes: [CALENDAR_LIST_SCOPE],
      needs: ['fields'],
      reply: entry,
      answer: ({ calendars, params }) => entryOf(calendars.calendar(params.id)),
    },

    'GET /calendars/{id}/events': {
      parameters: [
        'timeMin',
        'timeMax',
        'singleEvents',
        'showDeleted',
        'timeZone',
        'maxResults',
        'maxAttendees',
        'pageToken',
      ],
      needs: ['maxResults', 'fields'],
      reply: { accessRole: true, items: eventShape, nextPageToken: true },
      answer({ calendars, pages, params, query }: Call & CalendarCall) {
        // Checked before the calendar is looked up, so wrong parameters are reported as malformed
        // even if the calendar is unknown.
        requireParameters(query, { singleEvents: 'true', showDeleted: 'false', timeZone: 'UTC' });
        const calendar = calendars.calendar(params.id);
        const { accessRole } = calendar;
        // With access only to free and busy times, the list is empty.
        const all = READABLE.includes(accessRole) ? eventsBetween(calendar, query) : [];
        const { page, nextPageToken } = pages.cut({ ...inOrder(all), query, defaultSize: 250, maxSize: 250 });
        return { accessRole, items: page.map(inUtc), nextPageToken };
      },
    },
    ...eventChangeEndpoints,
  },
};

/** Sorted by id, so that a page can continue after an item that was deleted meanwhile. */
function inOrder<Item extends { id: string }>(all: readonly Item[]) {
  // The sorting and `isAfter` must use the same order of texts, or the next page would skip or
  // repeat items. `toSorted` leaves the given list unchanged.
  const items = all.toSorted((one, other) => (one.id < other.id ? -1 : 1));
  return { items, isAfter: (item: Item, last: Item) => item.id > last.id };
}
