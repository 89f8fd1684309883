/*
 * Keeps one Google connection per person and lets clients read and change its calendars. Reading
 * collects the events of the selected calendars for a month. Writing goes through `writable`,
 * which checks the connection and the calendar, and for stored events through `requireVersion`, so
 * that an outdated client is refused instead of overwriting newer data. Created events are
 * remembered by operation, which makes a repeated request harmless. Clients get events in the form
 * that `listedEvent` gives them.
 */
import { randomUUID } from 'node:crypto';
import { monthWindow, normalizeEvent, occursIn } from '../../main/calendar/calendar-events.ts';
import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { matches } from '../../shared/text.ts';
import type { GoogleCalendar, GoogleCalendars, GoogleEvent } from '../google-services/calendar-store.ts';
import { isObject, isText, isUuid, listOf, oneOf, Refusal, readForm } from '../stand-ins/forms.ts';
import type { Call, Chapter } from './chapter.ts';
import { calendarInfo, changedMembers, listedEvent, mayEdit, writtenEvent } from './google-events.ts';
import { perUser, type User } from './users.ts';

type Connection = {
  calendars: GoogleCalendars;
  id: string;
  selectedIds: string[];
  status: 'connected' | 'reauthorize';
};

/** The Google account whose calendars the service reads for all of the person's devices, if any. */
const googleConnection = perUser(() => ({ current: undefined as Connection | undefined }));
/** The created events, by connection, calendar and operation. */
const creations = perUser(() => new Map<string, { asked: string; eventId: string }>());

/** Connects calendars, as the person does on the service's page. All of them are shown at first. */
export function connectGoogleCalendar(user: User, calendars: GoogleCalendars): void {
  // A copy of the present ids: calendars that are added to the account later are not selected by
  // themselves.
  const selectedIds = [...calendars.list.keys()];
  // Connecting again replaces everything, even for the same account. The new id shuts out requests
  // that still name the old connection.
  googleConnection(user).current = { calendars, id: randomUUID(), selectedIds, status: 'connected' };
}

const isEventRef = { calendarId: isText, eventId: isText, etag: isText };
const isOperation = { connectionId: isUuid, calendarId: isText, operationId: isUuid };

const isAnswer = oneOf('accepted', 'tentative', 'declined');
/**
 * Takes `2026-03`, but neither `2026-3` nor `2026-13`.
 */
const isMonth = (value: unknown): value is string => matches(value, /^\d{4}-(?:0[1-9]|1[0-2])$/);

type Operation = { connectionId: string; calendarId: string; operationId: string };
/**
 * An array in JSON keeps the borders between the ids, which plain joining would lose: `a` with
 * `bc` and `ab` with `c` stay different.
 */
const keyOf = ({ connectionId, calendarId, operationId }: Operation) =>
  JSON.stringify([connectionId, calendarId, operationId]);
/** Only the occurrences of a series are shown. */
const isShown = ({ status, recurrence }: GoogleEvent) => status !== 'cancelled' && !recurrence;

const refusal = (code: string) => new Refusal(409, `google_calendar_${code}`);

function connected(user: User): Connection {
  const { current } = googleConnection(user);
  // Covers a missing connection as well as one that needs a new sign-in.
  if (current?.status !== 'connected') throw refusal('connection_changed');
  return current;
}

/** Returns a calendar that the person may change, if the client knows the present connection. */
function writable(user: User, { connectionId, calendarId }: { connectionId?: string; calendarId: string }) {
  const { calendars, id } = connected(user);
  // The id is checked only if the caller passes one. Creating and deleting require it in their
  // forms, whereas the form for changing an event doesn't ask for it.
  if (connectionId !== undefined && connectionId !== id) throw refusal('connection_changed');
  const calendar = calendars.list.get(calendarId);
  if (!calendar || !mayEdit(calendar)) throw refusal('edit_forbidden');
  const told = (event: GoogleEvent) => listedEvent(calendars, calendar, event);
  return { calendars, calendar, told };
}

function requireVersion({ events }: GoogleCalendar, { eventId, etag }: { eventId: string; etag: string }) {
  const event = events.get(eventId);
  // An event that doesn't exist has no `etag` and so ends in the same conflict as an outdated one.
  // Cancelled events count as gone, even if the version is right.
  if (event?.etag !== etag || event.status === 'cancelled') throw refusal('event_conflict');
  return event;
}

function requireEvent(value: unknown): CalendarEvent {
  try {
    return normalizeEvent(value);
  } catch {
    // Turns any error of `normalizeEvent` into a refusal. Otherwise it would pass through the
    // endpoints as an unexpected error and the client would get no reply code.
    throw refusal('invalid_request');
  }
}

type Dependencies = { now: () => number; features: { webOrigin: string } };

/** Google Calendar, read and changed by the service on behalf of its clients. */
export function googleCalendarChapter({ now, features }: Dependencies): Chapter {
  // Never refuses, so a client can ask for the state with or without a connection. Only the short
  // form for a missing connection lacks `eventConnectionId`.
  function stateOf(user: User) {
    const { current } = googleConnection(user);
    const { webOrigin } = features;
    if (!current) return { status: 'disconnected', calendars: [], selectedIds: [], webOrigin };
    const { calendars, id, status, selectedIds } = current;
    return {
      status,
      email: calendars.email,
      selectedIds,
      webOrigin,
      calendars: [...calendars.list.values()].map(calendarInfo),
      canEdit: true,
      supportsEventWrites: true,
      eventConnectionId: id,
    };
  }

  function monthOf(user: User, month: string) {
    const { calendars, selectedIds } = connected(user);
    const window = monthWindow(month);
    // Events follow the order of the selected ids, not their time. An id whose calendar is gone
    // adds nothing.
    return selectedIds.flatMap((id) => {
      const calendar = calendars.list.get(id);
      const events = [...(calendar?.events.values() ?? [])].filter(isShown);
      const told = calendar ? events.map((event) => listedEvent(calendars, calendar, event)) : [];
      // The month is compared with the converted event, since `occursIn` works on the form that
      // clients see.
      return told.filter((event) => occursIn(event, window));
    });
  }

  /** Returns the result of creating an event, which its three ids identify for good. */
  function creationOf({ user }: Call, operation: Operation) {
    // Comes first so that an operation of an earlier connection is refused. Reported as `missing`,
    // it could lead the client to create the event again.
    const { calendar, told } = writable(user, operation);
    const known = creations(user).get(keyOf(operation));
    const event = calendar.events.get(known?.eventId ?? '');
    if (!known) return { status: 'missing' };
    // `unknown` means that the operation did create an event which is no longer shown, for example
    // because it was deleted. It differs from `missing`, where nothing was created.
    return event && isShown(event) ? { status: 'created', event: told(event) } : { status: 'unknown' };
  }

  return {
    malformedCode: 'google_calendar_invalid_request',
    signedIn: {
      'GET /v1/calendar/google/state': ({ user }) => stateOf(user),

      'DELETE /v1/calendar/google/state'({ user }) {
        // The entries in `creations` stay, but they can't be reached any more, as a later
        // connection has another id.
        googleConnection(user).current = undefined;
        return stateOf(user);
      },

      'POST /v1/calendar/google/selection'({ user, body }) {
        const { calendarIds } = readForm(body, { calendarIds: listOf(isText, 1000) });
        const connection = connected(user);
        // Ids that the account doesn't have are dropped without a refusal. The rest keep the
        // client's order, which `monthOf` follows.
        connection.selectedIds = calendarIds.filter((id) => connection.calendars.list.has(id));
        return stateOf(user);
      },

      'POST /v1/calendar/google/month'({ user, body }) {
        const { month } = readForm(body, { month: isMonth, refresh: oneOf(true, false) });
        const state = stateOf(user);
        // Without a working connection the client gets an empty, stale month together with the
        // state that explains it. `monthOf` would refuse the request instead.
        if (state.status !== 'connected') return { state, events: [], stale: true };
        return {
          state,
          events: monthOf(user, month),
          stale: false,
          updatedAt: new Date(now()).toISOString(),
        };
      },

      'POST /v1/calendar/google/event'({ user, body }) {
        const form = readForm(body, isEventRef, { event: isObject, responseStatus: isAnswer });
        const { calendars, calendar, told } = writable(user, form);
        const stored = requireVersion(calendar, form);
        const { id, attendees } = stored;
        const { event, responseStatus } = form;
        // Exactly one of the two must be given. With both or neither, the two comparisons are
        // equal and the request is refused.
        if ((event === undefined) === (responseStatus === undefined)) throw refusal('invalid_request');
        // Only the person's own entry gets the answer; the other guests are kept, because the
        // whole list is written back.
        const answered = attendees?.map((guest) => (guest.self ? { ...guest, responseStatus } : guest));
        // The comparison is with the event as the client was shown it, not as Google stores it. If
        // only the title differs, the notes are not written and keep their links, although the
        // client saw them in another form.
        const changes = event ? changedMembers(requireEvent(event), told(stored)) : { attendees: answered };
        const changed = calendars.changeEvent(calendar, id, changes as Partial<GoogleEvent>);
        // Answering an invitation skips this step; only a change to the event itself is passed to
        // `notify`.
        if (event) calendars.notify(changed);
        return told(changed);
      },

      'POST /v1/calendar/google/create'(call) {
        const { user, body } = call;
        const {
          event,
          invitees = [],
          ...operation
        } = readForm(body, { ...isOperation, event: isObject }, { invitees: listOf(isText, 20) });
        const { calendars, calendar } = writable(user, operation);
        // Normalizing first means that two spellings of the same event compare as equal if
        // `normalizeEvent` makes them so. The order of the invitees does count. A faulty event is
        // refused here, before anything is stored.
        const asked = JSON.stringify([requireEvent(event), invitees]);
        const known = creations(user).get(keyOf(operation));
        if (known && known.asked !== asked) throw refusal('operation_conflict');
        // A repetition skips the whole block, so there is neither a second event nor a second
        // notification. Nothing is awaited between the lookup and the storing, so simultaneous
        // requests can't both get in.
        if (!known) {
          const attendees = invitees.map((email) => ({ email, responseStatus: 'needsAction' }));
          const created = calendars.addEvent(calendar, { ...writtenEvent(requireEvent(event)), attendees });
          creations(user).set(keyOf(operation), { asked, eventId: created.id });
          calendars.notify(created);
        }
        // The first request and its repetitions are answered alike, from the stored event. If it
        // was edited in between, a repetition returns the edited version.
        return creationOf(call, operation);
      },

      'POST /v1/calendar/google/create-status': (call) => creationOf(call, readForm(call.body, isOperation)),

      'DELETE /v1/calendar/google/event'({ user, body }) {
        const form = readForm(body, { connectionId: isUuid, ...isEventRef });
        const { calendars, calendar, told } = writable(user, form);
        const event = requireVersion(calendar, form);
        // Being allowed to edit the calendar isn't enough: the event must also have been listed
        // with a `deleteRef`.
        if (!told(event).deleteRef) throw refusal('edit_forbidden');
        calendars.notify(calendars.deleteEvent(calendar, event.id));
        return { status: 'deleted' };
      },

      'POST /v1/calendar/google/delete-status'({ user, body }) {
        const form = readForm(body, { connectionId: isUuid, ...isEventRef });
        const event = writable(user, form).calendar.events.get(form.eventId);
        // The `etag` is required but not compared, so an event that was changed since still counts
        // as `present`. One that never existed counts as `deleted`.
        return { status: event && isShown(event) ? 'present' : 'deleted' };
      },
    },
  };
}
