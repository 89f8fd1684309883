import { hash, randomUUID } from 'node:crypto';
import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { MAX_EVENT_COUNT } from './calendar-events.ts';
import type { EventSource, ParsedCalendar } from './ics/parse-calendar.ts';
import { isReadableEvent, type StoredEvent } from './stored-event.ts';

/**
 * Puts the events of a file into a calendar. What an earlier file said of the same event or series gives way to what was
 * sent later, unless somebody has changed it here since.
 */
export function addImported(events: StoredEvent[], parsed: ParsedCalendar) {
  const keys = new Set(parsed.events.map(({ sourceKey }) => sourceKey));
  const isOver = (event: StoredEvent) =>
    !keys.has(event.sourceKey ?? '') &&
    parsed.told.some((told) => told.from <= event.start && event.start <= told.to && givesWayTo(told, event));
  const remaining = events.filter((event) => !isReadableEvent(event) || !isOver(event));
  events.splice(0, events.length, ...remaining);

  const places = new Map(events.map((event, place) => [event?.sourceKey, place]));
  const changes = parsed.changes.filter(({ sourceKey }) => places.has(sourceKey));
  const added = new Map<string, StoredEvent>();
  let duplicates = 0;
  let { limited } = parsed;
  for (const event of [...parsed.events, ...changes]) {
    const place = places.get(event.sourceKey) ?? events.length;
    const known = events[place];
    if (known && !(givesWayTo(event.source, known) && fieldsOf(event) !== fieldsOf(known))) duplicates += 1;
    else if (place === MAX_EVENT_COUNT) limited = true;
    else {
      const source = { ...event.source, fields: fieldsOf(event) };
      const stored = { ...event, source, id: known?.id ?? randomUUID() };
      events[place] = stored;
      // An older and a newer form of an event may stand in one file.
      if (added.has(event.sourceKey)) duplicates += 1;
      added.set(event.sourceKey, stored);
      places.set(event.sourceKey, place);
    }
  }
  return { added: [...added.values()], duplicates, skipped: parsed.skipped - changes.length, limited };
}

function givesWayTo({ uid, version }: EventSource, event: StoredEvent): boolean {
  const { source } = event;
  return uid !== '' && source?.uid === uid && source.version < version && source.fields === fieldsOf(event);
}

const fieldsOf = ({ title, start, end, allDay, location, description }: CalendarEvent) =>
  hash('sha256', JSON.stringify([title, start, end, allDay, location, description]), 'base64url');
