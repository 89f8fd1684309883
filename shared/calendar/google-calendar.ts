import type { CalendarEvent } from './calendar-event.ts';

/** Which connection to Google Calendar is meant: this computer's own, or the one on the sync service. */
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
  /** The sync user whose connection this is, or who could connect on the sync service. */
  syncOwner?: string;
  canConnectViaSync?: true;
  email?: string;
  calendars: GoogleCalendarInfo[];
  selectedIds: string[];
  canImportClient?: true;
  canEdit?: true;
  canEnableEditing?: true;
  supportsEventWrites?: true;
  /** Names the connection in the key of an event that is being created. */
  eventConnectionId?: string;
};

/** The version of an event that a change starts from. */
export type GoogleEventRef = { eventId: string; etag: string };
export type GoogleInvitationAnswer = 'accepted' | 'tentative' | 'declined';
/** An invitation with the answer that the user has given so far. */
type GoogleInvitationRef = GoogleEventRef & { responseStatus: GoogleInvitationAnswer | 'needsAction' };

export type GoogleCalendarEvent = CalendarEvent & {
  id: string;
  source: 'google';
  calendarId: string;
  calendarName: string;
  webUrl?: string;
  /** Each is there only when the user may do it. */
  editRef?: GoogleEventRef;
  deleteRef?: GoogleEventRef;
  invitation?: GoogleInvitationRef;
};

export type GoogleCalendarMonthResult = {
  state: GoogleCalendarState;
  events: GoogleCalendarEvent[];
  /** Something of the month is missing or could not be renewed. */
  stale: boolean;
  updatedAt?: string;
  error?: string;
};

/** The key of one creation. Repeating it, or asking for its outcome, never makes a second event. */
export type GoogleCalendarCreateOperation = { connectionId: string; calendarId: string; operationId: string };
export type GoogleCalendarCreateResult =
  | { status: 'created'; event: GoogleCalendarEvent }
  | { status: 'pending' | 'unknown' | 'rejected' | 'missing'; event?: undefined };
