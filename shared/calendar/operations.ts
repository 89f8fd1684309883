import { operation } from '../bridge/operation.ts';
import type { AttachmentRef } from '../mail/operations.ts';
import type {
  CalendarCopyPreview,
  CalendarEvent,
  CalendarImportResult,
  ListedCalendarEvent,
  SavedCalendarEvent,
} from './calendar-event.ts';
import type {
  GoogleCalendarCreateOperation,
  GoogleCalendarCreateResult,
  GoogleCalendarEvent,
  GoogleCalendarMonthResult,
  GoogleCalendarState,
  GoogleCalendarTarget,
  GoogleEventRef,
  GoogleInvitationAnswer,
} from './google-calendar.ts';

/** "YYYY-MM" */
type Month = { month: string };
type Targeted = { target?: GoogleCalendarTarget };
type EventVersion = Targeted & GoogleEventRef & { calendarId: string };
type EventDeletion = EventVersion & { connectionId: string };

export const calendarOperations = {
  /** With `cacheOnly` the answer comes at once from this computer; otherwise the shared calendar is loaded again. */
  listCalendarEvents: operation<Month & { cacheOnly?: true }, ListedCalendarEvent[]>(),
  /** With an id, changes that event. `base` is the event as it was shown: only what differs from it is stored. */
  saveCalendarEvent: operation<CalendarEvent & { id?: string; base?: CalendarEvent }, SavedCalendarEvent>(),
  deleteCalendarEvent: operation<string, void>(),
  previewCalendarCopy: operation<void, CalendarCopyPreview>(),
  copyLocalCalendar: operation<CalendarCopyPreview, { copied: number; skipped: number }>(),
  /** Null if the user chose no file. */
  importCalendarFile: operation<void, CalendarImportResult | null>(),
  importCalendarAttachment: operation<AttachmentRef, CalendarImportResult>(),
};

export const googleCalendarOperations = {
  getGoogleCalendarState: operation<void, GoogleCalendarState>(),
  importGoogleCalendarClient: operation<void, GoogleCalendarState>(),
  connectGoogleCalendar: operation<GoogleCalendarTarget | undefined, GoogleCalendarState>(),
  cancelGoogleCalendarConnection: operation<void, void>(),
  disconnectGoogleCalendar: operation<GoogleCalendarTarget | undefined, GoogleCalendarState>(),
  openGoogleCalendarInBrowser: operation<{ syncOwner: string }, GoogleCalendarState>(),
  setGoogleCalendarSelection: operation<Targeted & { calendarIds: string[] }, GoogleCalendarState>(),
  /** Returns the month as stored on this computer. */
  getGoogleCalendarMonth: operation<Targeted & Month, GoogleCalendarMonthResult>(),
  /** Loads the month from Google. */
  refreshGoogleCalendar: operation<Targeted & Month, GoogleCalendarMonthResult>(),
  updateGoogleCalendarEvent: operation<EventVersion & { event: CalendarEvent }, GoogleCalendarEvent>(),
  respondToGoogleCalendarEvent: operation<
    EventVersion & { responseStatus: GoogleInvitationAnswer },
    GoogleCalendarEvent
  >(),
  createGoogleCalendarEvent: operation<
    Targeted & GoogleCalendarCreateOperation & { event: CalendarEvent; invitees?: string[] },
    GoogleCalendarCreateResult
  >(),
  getGoogleCalendarCreateStatus: operation<
    Targeted & GoogleCalendarCreateOperation,
    GoogleCalendarCreateResult
  >(),
  deleteGoogleCalendarEvent: operation<EventDeletion, { status: 'deleted' | 'unknown' }>(),
  getGoogleCalendarDeleteStatus: operation<EventDeletion, { status: 'deleted' | 'present' | 'unknown' }>(),
};
