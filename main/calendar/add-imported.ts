import { randomUUID } from 'node:crypto';
import { MAX_EVENT_COUNT } from './calendar-events.ts';
import { fieldsOf, givesWayTo, isLater } from './event-versions.ts';
import type { ParsedCalendar, Told } from './ics/parse-calendar.ts';
import { isReadableEvent, type StoredEvent } from './stored-event.ts';

type Target = {
  /** Edited in place. */
  events: StoredEvent[];
  /** The size limit of the events as JSON text. */
  maxBytes: number;
  /** Events of the other calendar that is shown too. When a later version of them is imported, it is stored in `events`. */
  beside?: readonly StoredEvent[] | undefined;
};

/**
 * Adds the events of a file to a calendar. A later version of an event or series replaces an earlier one, unless the
 * user has changed the event here.
 */
export function addImported({ events, maxBytes, beside = [] }: Target, parsed: ParsedCalendar) {
  const keys = new Set<unknown>(parsed.events.map(({ sourceKey }) => sourceKey));
  const byUid = Map.groupBy(
    [...beside, ...events].filter(isReadableEvent),
    ({ source }) => source?.uid || undefined,
  );
  const datesHere = ({ uid, from, to }: Told) =>
    (byUid.get(uid) ?? []).filter(({ start }) => from <= start && start <= to);
  // A single changed date may be newer than its series.
  const latest = parsed.told.filter((told) => {
    const here = datesHere(told);
    return here.length === 0 || here.some(({ source }) => source && !isLater(source, told));
  });
  const over = new Set(
    latest.flatMap((told) =>
      datesHere(told).filter((event) => !keys.has(event.sourceKey) && givesWayTo(told, event)),
    ),
  );
  events.splice(0, events.length, ...events.filter((event) => !over.has(event)));

  const uids = new Set(latest.map(({ uid }) => uid));
  const known = new Map([...beside, ...events].map((event) => [event?.sourceKey, event]));
  const changes = parsed.changes.filter(({ sourceKey }) => known.has(sourceKey));
  const incoming = [...parsed.events.filter(({ source }) => uids.has(source.uid)), ...changes];
  const places = new Map(events.map((event, place) => [event, place]));
  const added = new Set<string>();
  let bytes = jsonBytes(events);
  let dropped = 0;
  for (const event of incoming) {
    const old = known.get(event.sourceKey);
    if (old && !givesWayTo(event.source, old)) continue;
    const fields = fieldsOf(event);
    const stored = { ...event, source: { ...event.source, fields }, id: old?.id ?? randomUUID() };
    const place = (old && places.get(old)) ?? events.length;
    const grown = bytes + jsonBytes(stored) + 1 - (events[place] ? jsonBytes(events[place]) : 0);
    if (place === MAX_EVENT_COUNT || grown > maxBytes) {
      dropped += 1;
      continue;
    }
    bytes = grown;
    events[place] = stored;
    places.set(stored, place);
    known.set(event.sourceKey, stored);
    if (!old || fieldsOf(old) !== fields) added.add(event.sourceKey);
  }
  return {
    added: events.filter((event) => event?.sourceKey && added.has(event.sourceKey)),
    duplicates: parsed.events.length + changes.length - dropped - added.size,
    skipped: parsed.skipped - changes.length,
    limited: parsed.limited || dropped > 0,
  };
}

export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
