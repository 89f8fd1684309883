import type { GoogleCalendarEvent } from '../../../shared/calendar/google-calendar.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import type { CalendarWrite } from './google-calendar-client.ts';
import type { CatalogEntry } from './google-calendar-entry.ts';
import type { GoogleCalendarConnection } from './google-connection.ts';
import type { Editing } from './google-event-rights.ts';

/** A calendar whose events the user may change, and its connection. */
export type Writable = { present: GoogleCalendarConnection; calendar: CatalogEntry; editing: Editing };
type Ask = (
  resource: string,
  parameters: Record<string, string>,
  write?: CalendarWrite,
) => Promise<JsonRecord>;
/** What a change of an event needs. */
export type EventWork = Writable & {
  ask: Ask;
  /** Converts Google's answer for the page. Undefined if it doesn't belong to this event. */
  read: (event: JsonRecord, eventId: string) => GoogleCalendarEvent | undefined;
  /** Drops stored events that are about to become outdated. */
  forgetShown: () => Promise<void>;
  /** Throws if the change is no longer wanted. */
  requireWanted: () => void;
};
