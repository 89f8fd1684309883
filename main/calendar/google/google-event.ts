import { hash } from 'node:crypto';
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import type { GoogleCalendarEvent } from '../../../shared/calendar/google-calendar.ts';
import { isRecord } from '../../../shared/records.ts';
import { DAY_MS, type MonthWindow, normalizeEvent } from '../calendar-events.ts';
import { namedZone, type TimeZone } from '../ics/time-zones.ts';
import { descriptionText, eventUrl } from './event-text.ts';
import type { CatalogEntry } from './google-calendar-entry.ts';
import { type Editing, type EventRights, eventRights } from './google-event-rights.ts';
import { incompleteAnswer } from './google-failures.ts';
import { plainText, validOpaque } from './google-values.ts';

const DATE_TIME = /^(\d{4}-\d\d-\d\d)T(\d\d):\d\d:\d\d(?:\.\d+)?(Z|[+-]\d\d:?\d\d)?$/;

/** An event in the cache. The calendar's name is added later, because it may change. */
export type CachedGoogleEvent = CalendarEvent & EventRights & { id: string; webUrl?: string };

const utc: TimeZone = (wall) => wall;
const zoneOf = (name: unknown): TimeZone | undefined =>
  validOpaque(name, 100) ? namedZone(name) : undefined;

/** `owner` is the id of the Google account. The same event has other ids in other accounts. */
export function toEvent(
  event: unknown,
  owner: string,
  calendar: CatalogEntry,
  editing?: Editing,
): CachedGoogleEvent {
  const { id, summary, start, end, location, description, htmlLink } = isRecord(event) ? event : {};
  const [begins, ends] = [isRecord(start) ? start : {}, isRecord(end) ? end : {}];
  const allDay = typeof begins.date === 'string';
  if (allDay !== (typeof ends.date === 'string')) throw incompleteAnswer();
  const zone = zoneOf(calendar.timeZone) ?? utc;
  const webUrl = eventUrl(htmlLink);
  return {
    ...normalizeEvent({
      allDay,
      title: plainText(summary, 200) || 'Событие без названия',
      start: allDay ? begins.date : instant(begins, zone),
      end: allDay ? ends.date : instant(ends, zone),
      location: plainText(location, 240),
      description: descriptionText(description),
    }),
    id: `google-${hash('sha256', JSON.stringify([owner, calendar.id, id]))}`,
    ...(webUrl && { webUrl }),
    ...(editing && isRecord(event) && eventRights(event, calendar, editing)),
  };
}

export function shownEvent(
  event: CachedGoogleEvent,
  { id, name }: Pick<CatalogEntry, 'id' | 'name'>,
): GoogleCalendarEvent {
  return { ...event, source: 'google', calendarId: id, calendarName: name };
}

function instant({ dateTime, timeZone }: { dateTime?: unknown; timeZone?: unknown }, zone: TimeZone): string {
  const text = typeof dateTime === 'string' ? dateTime : '';
  const [, day = '', hour, offset] = DATE_TIME.exec(text) ?? [];
  const midnight = new Date(`${day}T00:00:00Z`);
  const isReal = !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(day) && hour !== '24';
  // A time without offset is local to the event's own zone, if it has one.
  const time = Date.parse(offset ? text : `${text}Z`);
  if (!isReal || Number.isNaN(time)) throw incompleteAnswer();
  return new Date(offset ? time : (zoneOf(timeZone) ?? zone)(time)).toISOString();
}

/** A period that covers the month both in the calendar's and in this computer's time zone. */
export function monthBounds({ first, next, firstDay, nextDay }: MonthWindow, timeZone: string) {
  const zone = zoneOf(timeZone);
  const begin = Date.parse(`${firstDay}T00:00:00Z`);
  const end = Date.parse(`${nextDay}T00:00:00Z`);
  const from = Math.min(zone ? zone(begin) : begin - DAY_MS, first.getTime());
  const to = Math.max(zone ? zone(end) : end + DAY_MS, next.getTime());
  // One second earlier, to include events that end exactly at the start of the month.
  return { timeMin: new Date(from - 1_000).toISOString(), timeMax: new Date(to).toISOString() };
}
