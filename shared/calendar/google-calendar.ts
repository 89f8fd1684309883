import type { CalendarEvent } from './calendar-event.ts';

/** Chooses between this computer's own connection to Google Calendar and the one on the sync service. */
export type GoogleCalendarTarget = { source: 'local' } | { source: 'sync'; syncOwner: string };

export type GoogleCalendarInfo = {
  id: string;
  name: string;
  /** Empty when unknown. */
  timeZone: string;
  primary: boolean;
  canEdit?: boolean;
};

export type GoogleCalendarState = {
  status: 'unavailable' | 'disconnected' | 'reauthorize' | 'connected';
  source: GoogleCalendarTarget['source'];
  /** The sync user to whom the connection belongs, or who could connect through the sync service. */
  syncOwner?: string;
  canConnectViaSync?: true;
  email?: string;
  calendars: GoogleCalendarInfo[];
  selectedIds: string[];
  canImportClient?: true;
  canEdit?: true;
  canEnableEditing?: true;
  supportsEventWrites?: true;
  /** Identifies the connection in the key of an event that is being created. */
  eventConnectionId?: string;
};

/** The version of an event on which a change is based. */
export type GoogleEventRef = { eventId: string; etag: string };
export type GoogleInvitationAnswer = 'accepted' | 'tentative' | 'declined';
/** An invitation with the user's current answer. */
type GoogleInvitationRef = GoogleEventRef & { responseStatus: GoogleInvitationAnswer | 'needsAction' };

export type GoogleCalendarEvent = CalendarEvent & {
  id: string;
  source: 'google';
  calendarId: string;
  calendarName: string;
  webUrl?: string;
  /** Each reference is set only if the user may do that. */
  editRef?: GoogleEventRef;
  deleteRef?: GoogleEventRef;
  invitation?: GoogleInvitationRef;
};

export type GoogleCalendarMonthResult = {
  state: GoogleCalendarState;
  events: GoogleCalendarEvent[];
  /** True if a part of the month is missing or could not be updated. */
  stale: boolean;
  updatedAt?: string;
  error?: string;
};

/** The idempotency key for creating an event: repeated requests never create a second one. */
export type GoogleCalendarCreateOperation = { connectionId: string; calendarId: string; operationId: string };
export type GoogleCalendarCreateResult =
  | { status: 'created'; event: GoogleCalendarEvent }
  | { status: 'pending' | 'unknown' | 'rejected' | 'missing'; event?: undefined };
