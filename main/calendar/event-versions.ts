import { hash } from 'node:crypto';
import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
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

/** Whether `later` is a newer version of this event, and the user hasn't changed the event since its import. */
export function givesWayTo(later: EventSource | undefined, { source, ...fields }: StoredEvent): boolean {
  if (!later?.uid || source?.uid !== later.uid) return false;
  return isLater(later, source) && source.fields === fieldsOf(fields);
}

export const fieldsOf = ({ title, start, end, allDay, location, description }: CalendarEvent) =>
  hash('sha256', JSON.stringify([title, start, end, allDay, location, description]), 'base64url');

/** The events of one calendar without those of which the other one has a later version. */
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
      (other) => givesWayTo(other.source, event) && (isOfDate(other) || isOfSeries(other)),
    );
  });
}
