/*
 * Answers the requests that read, create, change and delete single calendar events, on top of the
 * calendar store. A write first passes `writable`, which checks scope, `sendUpdates` and role;
 * changes and deletions then pass `requireVersion`, which compares the client's etag with the
 * stored one. `MalformedRequest` marks what a correct client doesn't send, and `GoogleRefusal` is
 * an answer that it must handle.
 */
import { isObject, isText, isTrue, listOf, MalformedRequest, readForm } from '../stand-ins/forms.ts';
import type { CalendarCall } from './calendar.ts';
import type { GoogleCalendar, GoogleEvent, GoogleTime } from './calendar-store.ts';
import type { Call, Endpoint } from './chapter.ts';
import { eventShape } from './event-shape.ts';
import { GoogleRefusal } from './refusals.ts';
import { WRITE_EVENTS_SCOPE } from './sign-in.ts';

const isTime = (value: unknown): value is GoogleTime => {
  if (!isObject(value)) return false;
  const { date, dateTime } = value;
  const isDay = typeof date === 'string' && /^\d{4}-\d\d-\d\d$/.test(date);
  const isMoment =
    typeof dateTime === 'string' && /T\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/.test(dateTime);
  // Exactly one form must be valid: a day and a moment together fail, as does neither.
  // `Date.parse` then rejects impossible values such as `2024-13-01`. A null `date` beside a valid
  // `dateTime` passes.
  return isDay !== isMoment && !Number.isNaN(Date.parse(String(date ?? dateTime)));
};
const isGuest = (value: unknown): value is { email: string; responseStatus?: string } =>
  isObject(value) && isText(value.email);
const guests = { attendees: listOf(isGuest, 200) };
const texts = { summary: isText, location: isText, description: isText };

/** Returns the calendar to change. With read-only access, a correct client doesn't even try. */
function writable({ calendars, params, query, grant }: Call & CalendarCall): GoogleCalendar {
  if (!grant.scopes.includes(WRITE_EVENTS_SCOPE)) throw new MalformedRequest('a change by a reader');
  // A missing parameter fails too, so the client must state whether guests are notified.
  if (!['all', 'none'].includes(query.get('sendUpdates') ?? '')) throw new MalformedRequest('sendUpdates');
  const calendar = calendars.calendar(params.id);
  if (!['writer', 'owner'].includes(calendar.accessRole)) throw new GoogleRefusal(403, 'forbidden');
  return calendar;
}

/** Returns the event if its version is the one on which the change is based. */
function requireVersion({ events }: GoogleCalendar, { params, headers }: Call): GoogleEvent {
  const event = events.get(params.event ?? '');
  if (!event) throw new GoogleRefusal(404, 'notFound', 'Not Found');
  if (event.status === 'cancelled') throw new GoogleRefusal(410, 'deleted', 'Resource has been deleted');
  const version = headers.get('if-match');
  if (version === null) throw new MalformedRequest('a change of any version');
  // Every change gives the event a new etag, so a client that read the event before another device
  // changed it gets 412 and must read it again. The quotes are part of the etag.
  if (version !== event.etag) throw new GoogleRefusal(412, 'conditionNotMet', 'Precondition Failed');
  return event;
}

const notify = ({ calendars, query }: Call & CalendarCall, event: GoogleEvent) =>
  query.get('sendUpdates') === 'all' && calendars.notify(event);

/** Single events: reading, creating with an id chosen by the client, and changing and deleting a known version. */
export const eventChangeEndpoints: Record<string, Endpoint<CalendarCall>> = {
  'GET /calendars/{id}/events/{event}': {
    parameters: ['maxAttendees'],
    reply: eventShape,
    answer({ calendars, params }) {
      const event = calendars.calendar(params.id).events.get(params.event ?? '');
      if (!event) throw new GoogleRefusal(404, 'notFound', 'Not Found');
      return event;
    },
  },

  'POST /calendars/{id}/events': {
    parameters: ['maxAttendees', 'sendUpdates'],
    reply: eventShape,
    answer(call) {
      const calendar = writable(call);
      const form = readForm(
        call.body,
        { id: isText, start: isTime, end: isTime },
        { ...texts, ...guests, extendedProperties: isObject },
      );
      // Takes the letters a to v and digits, at least five of them: `abc12` passes, while `abcd`
      // and `xyz12` fail.
      if (!/^[a-v\d]{5,1024}$/.test(form.id)) throw new MalformedRequest('an id that Google does not take');
      // Deleted events stay in the map as cancelled, so their ids remain taken and also give 409.
      if (calendar.events.has(form.id)) {
        throw new GoogleRefusal(409, 'duplicate', 'The requested identifier already exists.');
      }
      const event = call.calendars.addEvent(calendar, form);
      notify(call, event);
      return event;
    },
  },

  'PATCH /calendars/{id}/events/{event}': {
    parameters: ['maxAttendees', 'sendUpdates'],
    reply: eventShape,
    answer(call) {
      const calendar = writable(call);
      const known = requireVersion(calendar, call);
      // `attendeesOmitted` is taken out here because it describes the request and must not be
      // stored in the event.
      const { attendees, attendeesOmitted, ...changes } = readForm(
        call.body,
        {},
        { ...texts, ...guests, start: isTime, end: isTime, attendeesOmitted: isTrue },
      );
      // An answer contains only the guest who gives it; the other guests stay.
      const answered = known.attendees?.map(
        (guest) => attendees?.find(({ email }) => email === guest.email) ?? guest,
      );
      // With guests A and B stored and A sent, the flag replaces A's entry and keeps B; a sent
      // guest C who isn't stored is ignored. Without the flag, the sent list replaces the stored
      // one, so B would be gone.
      const guestList = attendeesOmitted ? answered : attendees;
      // The key is left out when there is no list, because an undefined `attendees` would
      // overwrite the stored guests. An empty list is kept and removes them.
      const change = { ...changes, ...(guestList && { attendees: guestList }) };
      const event = call.calendars.changeEvent(calendar, known.id, change);
      notify(call, event);
      return event;
    },
  },

  'DELETE /calendars/{id}/events/{event}': {
    parameters: ['sendUpdates'],
    answer(call) {
      const calendar = writable(call);
      const event = requireVersion(calendar, call);
      notify(call, event);
      // Marks the event as cancelled under a new etag. It can still be read, but a further change
      // or deletion gets 410.
      call.calendars.deleteEvent(calendar, event.id);
    },
  },
};
