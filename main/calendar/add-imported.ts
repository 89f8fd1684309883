import { hash, randomUUID } from 'node:crypto';
import { MAX_EVENT_COUNT } from './calendar-events.ts';
import { fieldsOf, isHeldBy, updated } from './event-parts.ts';
import { isLater, isNewerVersion, namesInSeries } from './event-versions.ts';
import type { CoveredTime, EventSource, ImportedEvent, ParsedCalendar } from './ics/parse-calendar.ts';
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
 * Adds the events of a file to a calendar. A later version of an event or series replaces an earlier one, and keeps what
 * the user has changed or deleted there.
 */
export function addImported({ events, maxBytes, beside = [] }: Target, parsed: ParsedCalendar) {
  const here = [...beside, ...events].filter(isReadableEvent);
  nameByTitle(parsed, here);
  const { uids, former } = compareSeries(parsed, here);
  const over = former.filter((event) => isHeldBy(event));
  events.splice(0, events.length, ...events.filter((event) => !over.includes(event)));

  const known = new Map([...beside, ...events].map((event) => [event?.sourceKey, event]));
  const deleted = Map.groupBy(
    here.flatMap(({ source }) => source?.deleted?.map((name) => ({ name, uid: source.uid, source })) ?? []),
    ({ uid }) => uid,
  );
  // Whoever opens the same version again wants the deleted dates back.
  function isDeleted(date: ImportedEvent): boolean {
    const names = namesInSeries(date);
    const dates = deleted.get(date.source.uid) ?? [];
    const wasDeleted = dates.some(({ name, source }) => names.includes(name) && isLater(date.source, source));
    return wasDeleted && !here.some((event) => isSameDate(event, date));
  }
  const changes = parsed.changes.filter(({ sourceKey }) => known.has(sourceKey));
  const incoming = [...parsed.events.filter(({ source }) => uids.has(source.uid)), ...changes].filter(
    (event) => !isDeleted(event),
  );
  // A date with changes of the user goes on as the new date in its place.
  for (const event of former) {
    const next = over.includes(event) ? undefined : nearest(event, incoming);
    if (!next || known.has(next.sourceKey)) continue;
    const isTaken = here.some((other) => other !== event && isSameDate(other, next));
    if (!isTaken) known.set(next.sourceKey, event);
  }

  const places = new Map(events.map((event, place) => [event, place]));
  const added = new Set<string>();
  let bytes = jsonBytes(events);
  let dropped = 0;
  for (const event of incoming) {
    const old = known.get(event.sourceKey);
    if (old && !isNewerVersion(event.source, old)) continue;
    const { uid } = event.source;
    const memory = deleted.get(uid)?.map(({ name }) => name);
    const day = event.source.day ?? old?.source?.day;
    const source = {
      ...event.source,
      ...(day && { day }),
      fields: fieldsOf(event),
      ...(memory && { deleted: memory }),
    };
    const stored = { ...(old ? updated(old, event) : event), source, id: old?.id ?? randomUUID() };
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
    // One date of the series remembers the deleted ones.
    deleted.delete(uid);
    if (!old || fieldsOf(old) !== fieldsOf(stored)) added.add(event.sourceKey);
  }
  return {
    added: events.filter((event) => event?.sourceKey && added.has(event.sourceKey)),
    duplicates: parsed.events.length + changes.length - dropped - added.size,
    skipped: parsed.skipped - changes.length,
    limited: parsed.limited || dropped > 0,
  };
}

/** Returns the series of which the file has the latest version, and the dates that they no longer have. */
function compareSeries({ events, covered }: ParsedCalendar, here: readonly StoredEvent[]) {
  const keys = new Set<unknown>(events.map(({ sourceKey }) => sourceKey));
  const byUid = Map.groupBy(here, ({ source }) => source?.uid || undefined);
  const datesHere = ({ uid, from, to }: CoveredTime) =>
    (byUid.get(uid) ?? []).filter(({ start }) => from <= start && start <= to);
  // A single changed date may be newer than its series.
  const latest = covered.filter((series) => {
    const dates = datesHere(series);
    return dates.length === 0 || dates.some(({ source }) => source && !isLater(source, series));
  });
  const former = latest.flatMap((series) =>
    datesHere(series).filter((event) => !keys.has(event.sourceKey) && isNewerVersion(series, event)),
  );
  return { uids: new Set(latest.map(({ uid }) => uid)), former };
}

/**
 * Some senders use one UID for several events, such as both flights of a booking. Those are known by their title, too. They
 * are in one file, or on another day with another title and not numbered as a change.
 */
function nameByTitle({ covered }: ParsedCalendar, here: readonly StoredEvent[]): void {
  const titleIn = (fields = '') => fields.split(' ')[0];
  const numberOf = ({ version }: EventSource) => version.split(' ')[1] ?? '';
  const singles = covered.flatMap((entry) => (entry.uid && entry.single ? { ...entry, entry } : []));
  const inFile = Map.groupBy(singles, ({ uid }) => uid);
  const known = Map.groupBy(here, ({ source }) => source?.uid);
  for (const { uid, single, entry } of singles) {
    if (!single) continue;
    const title = titleIn(fieldsOf(single));
    const day = single.start.slice(0, 10);
    const namesakes = known.get(uid) ?? [];
    const isAnother = ({ source, start }: StoredEvent) =>
      start.slice(0, 10) !== day && source !== undefined && numberOf(entry) <= numberOf(source);
    const hasTwoTitles = inFile.get(uid)?.some((other) => other.single?.title !== single.title);
    const isOther =
      !namesakes.some(({ source }) => titleIn(source?.fields) === title) &&
      (hasTwoTitles || (namesakes.length > 0 && namesakes.every(isAnother)));
    const identity = JSON.stringify([uid, single.title]);
    const ownUid = hash('sha256', identity, 'base64url');
    if (!isOther && !known.has(ownUid)) continue;
    single.sourceKey = hash('sha256', identity);
    single.source = { ...single.source, uid: ownUid };
    entry.uid = ownUid;
  }
}

/** Whether both are the same date of a series, perhaps at another time. */
function isSameDate(event: StoredEvent, date: ImportedEvent): boolean {
  const names = namesInSeries(date);
  return event.source?.uid === date.source.uid && namesInSeries(event).some((name) => names.includes(name));
}

function nearest(event: StoredEvent, dates: readonly ImportedEvent[]): ImportedEvent | undefined {
  // Earlier versions stored no day. That of the start is another one where it is already tomorrow in UTC.
  const timeOf = ({ source, start }: StoredEvent | ImportedEvent) =>
    Date.parse((event.source?.day && source?.day) ?? start);
  const distance = (date: ImportedEvent) => Math.abs(timeOf(date) - timeOf(event));
  const ofSeries = dates.filter(({ source }) => source.uid === event.source?.uid);
  return ofSeries.toSorted((one, other) => distance(one) - distance(other))[0];
}

export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
