/*
 * Translates between events as Google stores them and events as clients see and send them.
 * Outward, `listedEvent` hashes an id, turns the HTML description into plain text and attaches a
 * reference for each change that the calendar role and the event allow. Inward, `writtenEvent`
 * rebuilds Google's members and escapes the text again. `changedMembers` runs that same conversion
 * over the wanted and the shown event, so its comparison is between like forms.
 */
import { createHash } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import type { GoogleCalendarEvent, GoogleCalendarInfo } from '../../shared/calendar/google-calendar.ts';
import type { GoogleCalendar, GoogleCalendars, GoogleEvent } from '../google-services/calendar-store.ts';

const EDITORS = ['writer', 'owner'];
export const mayEdit = ({ accessRole }: GoogleCalendar) => EDITORS.includes(accessRole);

export const calendarInfo = (calendar: GoogleCalendar): GoogleCalendarInfo => ({
  id: calendar.id,
  name: calendar.summaryOverride ?? calendar.summary,
  timeZone: calendar.timeZone,
  primary: calendar.primary ?? false,
  canEdit: mayEdit(calendar),
});

/** Returns an event as clients see it, with the permitted changes. */
export function listedEvent(
  { email }: GoogleCalendars,
  calendar: GoogleCalendar,
  event: GoogleEvent,
): GoogleCalendarEvent {
  const { start, end, organizer, attendees = [], etag } = event;
  const version = { eventId: event.id, etag };
  // A locked event loses `editRef` and `deleteRef`, but not `invitation`, which depends on the
  // calendar role alone.
  const canEdit = mayEdit(calendar) && !event.locked;
  const own = organizer.self ? undefined : attendees.find(({ self }) => self);
  const isSingle = !event.recurrence && !event.recurringEventId;
  // The JSON array keeps the borders between the three parts, so "a" with "bc" and "ab" with "c"
  // give different hashes.
  const key = JSON.stringify([email, calendar.id, event.id]);
  return {
    id: `google-${createHash('sha256').update(key).digest('hex')}`,
    source: 'google',
    calendarId: calendar.id,
    calendarName: calendarInfo(calendar).name,
    title: event.summary ?? 'Событие без названия',
    start: start.date ?? new Date(start.dateTime ?? '').toISOString(),
    end: end.date ?? new Date(end.dateTime ?? '').toISOString(),
    allDay: start.date !== undefined,
    location: event.location ?? '',
    description: plainText(event.description ?? ''),
    webUrl: event.htmlLink,
    ...(canEdit && { editRef: version }),
    ...(canEdit && organizer.self && isSingle && { deleteRef: version }),
    ...(mayEdit(calendar) && own && { invitation: { ...version, responseStatus: answerOf(own) } }),
  };
}

type Answer = NonNullable<GoogleCalendarEvent['invitation']>['responseStatus'];
const answerOf = ({ responseStatus = 'needsAction' }: { responseStatus?: string }) =>
  responseStatus as Answer;

const ENTITIES: Record<string, string> = { '&lt;': '<', '&gt;': '>', '&amp;': '&' };
/**
 * Tags go before entities are decoded, so an escaped `&lt;b&gt;` survives as the text `<b>`.
 * Entities are decoded in one pass: `&amp;lt;` ends as `&lt;`, not as `<`. Cutting comes after
 * decoding, so no entity is split.
 */
const plainText = (html: string) =>
  html
    .replace(/<[a-z/][^>]*>/gi, '')
    .replace(/&(?:lt|gt|amp);/g, (entity) => ENTITIES[entity] ?? '')
    .slice(0, 1_800)
    .trim();

/** Returns the members that a client can set, in Google's format. */
export function writtenEvent({ title, start, end, allDay, location, description }: CalendarEvent) {
  const time = (value: string) => (allDay ? { date: value } : { dateTime: value });
  // The ampersand must come first: replaced last, it would turn the fresh `&lt;` into `&amp;lt;`.
  const html = description.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
  return { summary: title, location, description: html, start: time(start), end: time(end) };
}

/**
 * Returns only the members that the client has changed. The others stay as they are at Google, where notes have their
 * links and full length.
 */
export function changedMembers(wanted: CalendarEvent, shown: CalendarEvent): Partial<GoogleEvent> {
  const { start, end, ...texts } = writtenEvent(wanted);
  const before = writtenEvent(shown);
  // Both ends are compared and sent as a pair, so moving only the end also sends the start.
  // Switching `allDay` counts as a move too, because `date` becomes `dateTime`.
  const hasMoved = !isDeepStrictEqual([start, end], [before.start, before.end]);
  const changed = (['summary', 'location', 'description'] as const).filter(
    (name) => texts[name] !== before[name],
  );
  return {
    ...Object.fromEntries(changed.map((name) => [name, texts[name]])),
    ...(hasMoved && { start, end }),
  };
}
