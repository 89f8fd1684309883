import { hash } from 'node:crypto';
import type { CalendarEvent, ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { isDrawable } from './calendar-events.ts';
import type { EventSource } from './ics/parse-calendar.ts';

/** An event as `calendar.vault` and the shared calendar keep it. */
export type StoredEvent = CalendarEvent & {
  id: string;
  /** Tells that an imported event is there already. */
  sourceKey?: string;
  /** Where an imported event came from, and a hash of its fields: whoever has changed them since keeps their own. */
  source?: EventSource & { fields: string };
  /** The sync user into whose shared calendar a local event was copied. */
  sharedCalendarOwner?: string;
};

/** The sync user's calendar as it was opened for one operation. */
export type SharedCalendarHandle = {
  /** The caller's own, to change in place. */
  events: StoredEvent[];
  userId: string;
  email: string | undefined;
  /** Stores the next revision. Good for one use. */
  save(events: readonly StoredEvent[]): Promise<void>;
};

/** Other programs write the shared calendar, too. What they left unreadable is kept, but not listed. */
export const isReadableEvent = (event: unknown): event is StoredEvent =>
  isDrawable(event) && 'id' in event && typeof event.id === 'string';

export function listedEvent(event: StoredEvent, isShared: boolean): ListedCalendarEvent {
  const { sourceKey, source, sharedCalendarOwner, ...listed } = event;
  return { ...listed, ...(isShared && { sharedCalendar: true as const }) };
}

/** Whether this was sent before the other version of the same event, and nobody has changed it since it came in. */
export function givesWayTo(later: EventSource | undefined, { source, ...fields }: StoredEvent): boolean {
  if (!later?.uid || source?.uid !== later.uid) return false;
  return source.version < later.version && source.fields === fieldsOf(fields);
}

export const fieldsOf = ({ title, start, end, allDay, location, description }: CalendarEvent) =>
  hash('sha256', JSON.stringify([title, start, end, allDay, location, description]), 'base64url');
