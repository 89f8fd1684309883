import { hasEdits } from './event-parts.ts';
import type { EventSource } from './ics/parse-calendar.ts';
import type { StoredEvent } from './stored-event.ts';

/**
 * The organiser's program numbers its changes, while its clock may be wrong. A single date of a series has numbers of its
 * own, so between it and the series the time decides.
 */
export function isLater(one: EventSource, other: EventSource): boolean {
  const [, number = '', kind] = one.version.split(' ');
  const [, otherNumber = '', otherKind] = other.version.split(' ');
  return kind === otherKind && number !== otherNumber ? number > otherNumber : one.version > other.version;
}

/** Whether `later` is a newer version of this event. */
export const isNewerVersion = (later: EventSource | undefined, { source }: StoredEvent): boolean =>
  Boolean(later?.uid && source?.uid === later.uid && isLater(later, source));

/** The events of one calendar without those of which the other one has a later version with all the user's changes. */
export function withoutOutdated(
  events: readonly StoredEvent[],
  others: readonly StoredEvent[],
): StoredEvent[] {
  const byUid = Map.groupBy(others, (other) => other?.source?.uid || undefined);
  return events.filter((event) => {
    const versions = event?.source?.uid ? (byUid.get(event.source.uid) ?? []) : [];
    const isOfDate = ({ sourceKey }: StoredEvent) => sourceKey === event.sourceKey;
    // A series that was changed no longer has its old dates, except those that were over by then.
    const isOfSeries = ({ source }: StoredEvent) =>
      source !== undefined && !source.version.endsWith('date') && source.version < event.start;
    return !versions.some(
      (other) =>
        isNewerVersion(other.source, event) &&
        (isOfDate(other) || isOfSeries(other)) &&
        !hasEdits(event, other),
    );
  });
}

/** What identifies a date in its series. Its day stays the same when the organiser changes the time, unlike its key. */
export const namesInSeries = ({
  source,
  sourceKey,
}: Pick<StoredEvent, 'sourceKey'> & { source?: EventSource }) =>
  [source?.day, sourceKey].filter((name) => name !== undefined);

/** Removes a date. Another one of its series remembers that, so that the organiser's next version doesn't bring it back. */
export function withoutDate(events: readonly StoredEvent[], date: StoredEvent): StoredEvent[] {
  const left = events.filter((event) => event !== date);
  const { source } = date;
  const place = left.findIndex((event) => source?.uid && event?.source?.uid === source.uid);
  const other = left[place];
  if (!other?.source) return left;
  const deleted = [...(other.source.deleted ?? []), ...(source?.deleted ?? []), ...namesInSeries(date)];
  return left.with(place, { ...other, source: { ...other.source, deleted: [...new Set(deleted)] } });
}
