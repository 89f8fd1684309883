import { randomUUID } from 'node:crypto';
import { MAX_EVENT_COUNT } from './calendar-events.ts';
import { hasEdits, partHashes, updated } from './event-parts.ts';
import { isLater, isNewerVersion, namesInSeries } from './event-versions.ts';
import type { CoveredTime, EventSource, ImportedEvent, ParsedCalendar } from './ics/parse-calendar.ts';
import { withOwnUids } from './shared-uids.ts';
import { isReadableEvent, type StoredEvent } from './stored-event.ts';

type Target = {
  /** Edited in place. Other programs write here too, so entries can be unreadable, even null. */
  events: StoredEvent[];
  /** The size limit of the events as JSON text. */
  maxBytes: number;
  /** This computer's own events, if `events` is the shared calendar. Their later versions are stored in `events`. */
  beside?: readonly StoredEvent[] | undefined;
};

/**
 * Adds the events of a file to a calendar. A later version of an event or series replaces an earlier one, and keeps what
 * the user has changed or deleted there.
 */
export function addImported({ events, maxBytes, beside = [] }: Target, parsed: ParsedCalendar) {
  const { left, changes, incoming, earlier, deleted } = planImport(parsed, events, beside);
  events.splice(0, events.length, ...left);

  const places = new Map(events.map((event, place) => [event, place]));
  const added = new Set<string>();
  let bytes = jsonBytes(events);
  let withoutRoom = 0;
  for (const event of incoming) {
    const { sourceKey, source } = event;
    const old = earlier.get(sourceKey);
    if (old && !isNewerVersion(source, old)) continue;
    const next = storedVersion(event, old, deleted.get(source.uid));
    const place = (old && places.get(old)) ?? events.length;
    const grown = bytes + jsonBytes(next) + 1 - (events[place] ? jsonBytes(events[place]) : 0);
    if (place === MAX_EVENT_COUNT || grown > maxBytes) {
      withoutRoom += 1;
      continue;
    }
    bytes = grown;
    events[place] = next;
    places.set(next, place);
    // The file may have a later version of the same event.
    earlier.set(sourceKey, next);
    // It is enough that one date of the series remembers the deleted ones.
    deleted.delete(source.uid);
    if (!old || partHashes(old) !== partHashes(next)) added.add(sourceKey);
  }
  return {
    added: events.filter((event) => event?.sourceKey && added.has(event.sourceKey)),
    duplicates: parsed.events.length + changes.length - withoutRoom - added.size,
    skipped: parsed.skipped - changes.length,
    limited: parsed.limited || withoutRoom > 0,
  };
}

type ImportPlan = {
  /** The calendar's events, without the dates that their series no longer has. Those that the user has changed stay. */
  left: StoredEvent[];
  /** Changes of single dates that are stored here. The file counts them as skipped. */
  changes: ImportedEvent[];
  /** What to store, unless the calendar has it in the same or a later version. */
  incoming: ImportedEvent[];
  /** The stored events, by the source key of the incoming event that would replace them. */
  earlier: Map<string | undefined, StoredEvent>;
  /** The dates that the user has deleted, by the UID of their series. */
  deleted: Map<string, DeletedDate[]>;
};
/** A date's `namesInSeries`, and the version of the series in which it was deleted. */
type DeletedDate = { name: string; source: EventSource };

/** Decides what an import changes, without changing anything. */
function planImport(
  file: ParsedCalendar,
  events: readonly StoredEvent[],
  beside: readonly StoredEvent[],
): ImportPlan {
  const stored = [...beside, ...events].filter(isReadableEvent);
  const parsed = withOwnUids(file, stored);
  const { latest, formerDates } = compareSeries(parsed, stored);
  const unedited = formerDates.filter((date) => !hasEdits(date));
  const left = events.filter((event) => !unedited.includes(event));
  const earlier = new Map([...beside, ...left].map((event) => [event?.sourceKey, event]));

  const changes = parsed.changes.filter(({ sourceKey }) => earlier.has(sourceKey));
  const deleted = deletedDates(stored);
  const incoming = [...parsed.events.filter(({ source }) => latest.has(source.uid)), ...changes].filter(
    (date) => !staysDeleted(date, deleted.get(date.source.uid) ?? [], stored),
  );

  // The user's changes of a former date go on in the new date in its place.
  for (const date of formerDates) {
    if (unedited.includes(date)) continue;
    const successor = nearest(date, incoming);
    if (!successor || earlier.has(successor.sourceKey)) continue;
    const isTaken = stored.some((other) => other !== date && isSameDate(other, successor));
    if (!isTaken) earlier.set(successor.sourceKey, date);
  }
  return { left, changes, incoming, earlier, deleted };
}

/** Returns the series of which the file has the latest version, and the stored dates that they no longer have. */
function compareSeries(
  { events, covered }: Pick<ParsedCalendar, 'events' | 'covered'>,
  stored: readonly StoredEvent[],
) {
  const keys = new Set<unknown>(events.map(({ sourceKey }) => sourceKey));
  const byUid = Map.groupBy(stored, ({ source }) => source?.uid || undefined);
  const storedDates = ({ uid, from, to }: CoveredTime) =>
    (byUid.get(uid) ?? []).filter(({ start }) => from <= start && start <= to);
  // A single changed date may be newer than its series.
  const latest = covered.filter((series) => {
    const dates = storedDates(series);
    return dates.length === 0 || dates.some(({ source }) => source && !isLater(source, series));
  });
  const formerDates = latest.flatMap((series) =>
    storedDates(series).filter((event) => !keys.has(event.sourceKey) && isNewerVersion(series, event)),
  );
  return { latest: new Set(latest.map(({ uid }) => uid)), formerDates };
}

function deletedDates(stored: readonly StoredEvent[]): Map<string, DeletedDate[]> {
  const deleted = stored.flatMap(({ source }) => source?.deleted?.map((name) => ({ name, source })) ?? []);
  return Map.groupBy(deleted, ({ source }) => source.uid);
}

/** Whether the user has deleted an earlier version of this date. Opening the same version again brings it back. */
function staysDeleted(
  date: ImportedEvent,
  deleted: readonly DeletedDate[],
  stored: readonly StoredEvent[],
): boolean {
  const names = namesInSeries(date);
  const wasDeleted = deleted.some(({ name, source }) => names.includes(name) && isLater(date.source, source));
  return wasDeleted && !stored.some((event) => isSameDate(event, date));
}

/** The event in its stored form, with what the user has changed in the old version. */
function storedVersion(
  event: ImportedEvent,
  old: StoredEvent | undefined,
  deleted: readonly DeletedDate[] | undefined,
): StoredEvent {
  const day = event.source.day ?? old?.source?.day;
  const source = {
    ...event.source,
    ...(day && { day }),
    fields: partHashes(event),
    ...(deleted && { deleted: deleted.map(({ name }) => name) }),
  };
  return { ...(old ? updated(old, event) : event), source, id: old?.id ?? randomUUID() };
}

/** Whether both are the same date of a series, perhaps at another time. */
function isSameDate(event: StoredEvent, date: ImportedEvent): boolean {
  const names = namesInSeries(date);
  return event.source?.uid === date.source.uid && namesInSeries(event).some((name) => names.includes(name));
}

function nearest(event: StoredEvent, dates: readonly ImportedEvent[]): ImportedEvent | undefined {
  // Events from older versions of this program have no `day`. Their start is compared with starts: its date may differ in UTC.
  const timeOf = ({ source, start }: StoredEvent | ImportedEvent) =>
    Date.parse((event.source?.day && source?.day) ?? start);
  const distance = (date: ImportedEvent) => Math.abs(timeOf(date) - timeOf(event));
  const ofSeries = dates.filter(({ source }) => source.uid === event.source?.uid);
  return ofSeries.toSorted((one, other) => distance(one) - distance(other))[0];
}

export const jsonBytes = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
