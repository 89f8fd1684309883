/*
 * Checks what callers pass in for Google events and builds the request fields from what passes.
 * The checking functions return a cleaned value or throw an error meant for the user, so later
 * code can rely on their results. The patch builders compare the wanted state with the event the
 * user was shown, and take from the raw stored event what the shown one lacks, such as time zones.
 * An empty patch means that nothing needs to change.
 */
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import type {
  GoogleCalendarEvent,
  GoogleEventRef,
  GoogleInvitationAnswer,
} from '../../../shared/calendar/google-calendar.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { normalizeEvent } from '../calendar-events.ts';
import { namedZone } from '../ics/time-zones.ts';
import { eventRevisionRef, INVITATION_ANSWERS, invitationAttendee } from './google-event-rights.ts';
import { editForbidden, invalidEdit } from './google-failures.ts';
import { validOpaque } from './google-values.ts';

const EVENT_MEMBERS = ['title', 'start', 'end', 'allDay', 'location', 'description'];
const MAX_INVITEES = 20;
const ADDRESS = /^[^\s@<>(),;:"\\]+@[^\s@<>(),;:"\\]+\.[^\s@<>(),;:"\\]+$/;

export const isOperationId = (value: unknown): value is string =>
  matches(value, /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);

export function checkedEvent(event: unknown): CalendarEvent {
  try {
    return normalizeEvent(event);
  } catch (error) {
    // The text of a `UserError` is kept but becomes an invalid edit. Other errors pass through
    // unchanged, so that a programming mistake is not shown as bad input.
    throw error instanceof UserError ? invalidEdit(error.message) : error;
  }
}

/** Refuses unknown members, which would otherwise be lost silently. */
export function checkedNewEvent(event: unknown): CalendarEvent {
  if (isRecord(event) && Object.keys(event).some((name) => !EVENT_MEMBERS.includes(name))) {
    throw invalidEdit('Проверьте поля события Google Календаря.');
  }
  return checkedEvent(event);
}

export function checkedAnswer(answer: unknown): GoogleInvitationAnswer {
  const known = INVITATION_ANSWERS.find((one) => one === answer);
  if (!known) throw invalidEdit('Выберите ответ на приглашение Google Календаря.');
  return known;
}

/**
 * A missing list counts as empty, but `null` is refused because it is not an array.
 */
export function checkedInvitees(invitees: unknown = []): string[] {
  const isAddress = (value: unknown): value is string =>
    typeof value === 'string' &&
    // The length is checked first, because the pattern is slow on long texts.
    Buffer.byteLength(value) <= 320 &&
    !/[\0-\x1f\x7f]/.test(value) &&
    ADDRESS.test(value.trim());
  if (!Array.isArray(invitees) || invitees.length > MAX_INVITEES || !invitees.every(isAddress)) {
    throw invalidEdit('Проверьте адреса приглашённых. Можно указать до 20 человек.');
  }
  const addresses = invitees.map((address) => address.trim().toLowerCase()).sort();
  if (new Set(addresses).size < addresses.length) {
    throw invalidEdit('Добавьте каждый адрес приглашения один раз.');
  }
  return addresses;
}

/**
 * Compares with the shown event, not the stored one, because the stored description is HTML. A
 * description the user left alone is therefore not sent, and its formatting at Google survives.
 */
export function eventPatch(
  wanted: CalendarEvent,
  shown: GoogleCalendarEvent,
  stored: JsonRecord,
): JsonRecord {
  // A change to one of the three sends both start and end, so the two times reach Google in the
  // same form.
  const hasMoved = (['allDay', 'start', 'end'] as const).some((name) => wanted[name] !== shown[name]);
  const time = (name: 'start' | 'end') => {
    const { timeZone } = isRecord(stored[name]) ? stored[name] : {};
    const isZone = !wanted.allDay && validOpaque(timeZone, 100) && namedZone(timeZone) !== undefined;
    // Google merges the change with the stored event and refuses a time with both `date` and `dateTime`.
    const gone = wanted.allDay === shown.allDay ? {} : { [wanted.allDay ? 'dateTime' : 'date']: null };
    // Turning a timed event into a whole day gives `{ date: '2026-03-07', dateTime: null }`. The
    // stored time zone is added back for timed events, because `wanted` does not supply one.
    return { ...googleTime(wanted, name), ...gone, ...(isZone && { timeZone }) };
  };
  return {
    ...(wanted.title !== shown.title && { summary: wanted.title }),
    ...(wanted.location !== shown.location && { location: wanted.location }),
    ...(wanted.description !== shown.description && { description: escaped(wanted.description) }),
    ...(hasMoved && { start: time('start'), end: time('end') }),
  };
}

/** Contains only the user's own entry, so that no other guest is changed. */
export function invitationPatch(
  responseStatus: GoogleInvitationAnswer,
  { invitation }: GoogleCalendarEvent,
  stored: JsonRecord,
  email: string,
): JsonRecord {
  const guest = invitationAttendee(stored, email);
  if (!guest || !invitation) {
    throw editForbidden('Ответить можно только на своё приглашение Google Календаря.');
  }
  if (invitation.responseStatus === responseStatus) return {};
  // `attendeesOmitted` tells Google that the list is partial. Without it, the single entry would
  // stand for the whole guest list.
  return { attendeesOmitted: true, attendees: [{ email: guest.email, responseStatus }] };
}

export function newEventFields(event: CalendarEvent): JsonRecord {
  const { title, location, description } = event;
  const times = { start: googleTime(event, 'start'), end: googleTime(event, 'end') };
  return { summary: title, location, description: escaped(description), ...times };
}

const googleTime = (event: CalendarEvent, name: 'start' | 'end') =>
  event.allDay ? { date: event[name] } : { dateTime: event[name] };

/** Google interprets notes as HTML. */
const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/**
 * Only the id and etag are passed on, so the checks of type and status fall back to their defaults
 * and just the form of both values counts. A weak etag such as `W/"1"` fails, as it does not begin
 * with a quote.
 */
export function requireEventRef({ eventId, etag }: GoogleEventRef, hasCalendar = true): void {
  if (!eventRevisionRef({ id: eventId, etag }) || !hasCalendar)
    throw invalidEdit('Проверьте событие Google Календаря.');
}
