import type { GoogleCalendarEvent, GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';

/** The connection for creating and deleting events, if there is one. */
export function eventConnection(state: GoogleCalendarState | undefined): string | undefined {
  return state?.status === 'connected' && state.supportsEventWrites ? state.eventConnectionId : undefined;
}

export function canWriteGoogleEvent(
  { calendarId }: GoogleCalendarEvent,
  { status, canEdit, selectedIds, calendars }: GoogleCalendarState,
): boolean {
  const isOpen = status === 'connected' && canEdit === true && selectedIds.includes(calendarId);
  return isOpen && calendars.some((calendar) => calendar.id === calendarId && calendar.canEdit);
}

export const canEditGoogleEvent = (event: GoogleCalendarEvent, state: GoogleCalendarState): boolean =>
  event.editRef !== undefined && canWriteGoogleEvent(event, state);
