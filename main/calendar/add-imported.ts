import { hash, randomUUID } from 'node:crypto';
import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { MAX_EVENT_COUNT } from './calendar-events.ts';
import type { EventSource, ParsedCalendar, Told } from './ics/parse-calendar.ts';
import { isReadableEvent, type StoredEvent } from './stored-event.ts';

/**
 * Puts the events of a file into a calendar. What an earlier file said of the same event or series gives way to what was
 * sent later, unless somebody has changed it here since.
 */
export function addImported(events: StoredEvent[], parsed: ParsedCalendar) {
  const keys = new Set<unknown>(parsed.events.map(({ sourceKey }) => sourceKey));
  const byUid = Map.groupBy(events.filter(isReadableEvent), ({ source }) => source?.uid || undefined);
  const datesHere = ({ uid, from, to }: Told) =>
    (byUid.get(uid) ?? []).filter(({ start }) => from <= start && start <= to);
  // One changed date alone may be newer than its series.
  const latest = parsed.told.filter((told) => {
    const here = datesHere(told);
    return here.length === 0 || here.some(({ source }) => source && source.version <= told.version);
  });
  const over = new Set(
    latest.flatMap((told) =>
      datesHere(told).filter((event) => !keys.has(event.sourceKey) && givesWayTo(told, event)),
    ),
  );
  events.splice(0, events.length, ...events.filter((event) => !over.has(event)));

  const uids = new Set(latest.map(({ uid }) => uid));
  const places = new Map(events.map((event, place) => [event?.sourceKey, place]));
  const changes = parsed.changes.filter(({ sourceKey }) => places.has(sourceKey));
  const incoming = [...parsed.events.filter(({ source }) => uids.has(source.uid)), ...changes];
  const added = new Map<string, StoredEvent>();
  let dropped = 0;
  for (const event of incoming) {
    const place = places.get(event.sourceKey) ?? events.length;
    const known = events[place];
    if (place === MAX_EVENT_COUNT) dropped += 1;
    else if (!known || givesWayTo(event.source, known)) {
      const fields = fieldsOf(event);
      const stored = { ...event, source: { ...event.source, fields }, id: known?.id ?? randomUUID() };
      events[place] = stored;
      places.set(event.sourceKey, place);
      if (!known || fieldsOf(known) !== fields) added.set(event.sourceKey, stored);
    }
  }
  return {
    added: [...added.values()],
    duplicates: parsed.events.length + changes.length - dropped - added.size,
    skipped: parsed.skipped - changes.length,
    limited: parsed.limited || dropped > 0,
  };
}

function givesWayTo({ uid, version }: EventSource, event: StoredEvent): boolean {
  const { source } = event;
  return uid !== '' && source?.uid === uid && source.version < version && source.fields === fieldsOf(event);
}

const fieldsOf = ({ title, start, end, allDay, location, description }: CalendarEvent) =>
  hash('sha256', JSON.stringify([title, start, end, allDay, location, description]), 'base64url');
