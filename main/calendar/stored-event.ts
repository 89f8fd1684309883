import type { CalendarEvent, ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { isDrawable } from './calendar-events.ts';
import type { EventSource } from './ics/parse-calendar.ts';

/** An event as stored in `calendar.vault` and in the shared calendar. */
export type StoredEvent = CalendarEvent & {
  id: string;
  /** Recognises an event that is imported again. */
  sourceKey?: string;
  /** The origin of an imported event, and hashes that show what the user has changed in it since. */
  source?: EventSource & {
    fields: string;
    /** The dates that the user has deleted from its series, each with its `namesInSeries`. */
    deleted?: string[];
  };
  /** The sync user to whose shared calendar this local event was copied. */
  sharedCalendarOwner?: string;
};

export type SharedCalendarHandle = {
  /** A copy for the caller to edit. */
  events: StoredEvent[];
  userId: string;
  email: string | undefined;
  /** Stores the next revision. Can be called once. */
  save(events: readonly StoredEvent[]): Promise<void>;
};

/** Other programs write to the shared calendar too. Events that can't be read are kept but not listed. */
export const isReadableEvent = (event: unknown): event is StoredEvent =>
  isDrawable(event) && 'id' in event && typeof event.id === 'string';

export function listedEvent(event: StoredEvent, isShared: boolean): ListedCalendarEvent {
  const { sourceKey, source, sharedCalendarOwner, ...listed } = event;
  return { ...listed, ...(isShared && { sharedCalendar: true as const }) };
}
