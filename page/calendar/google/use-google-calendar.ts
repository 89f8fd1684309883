/*
 * Connects the Google calendar store to React and gives calendars their colours. The hook creates
 * one store per component, starts following it, tells it which month is shown, and derives that
 * month's events from its view.
 */
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { colorAt } from '../../accounts/account-colors.ts';
import { createGoogleCalendar, monthOf } from './google-calendar.ts';

/** The colour of a calendar, the same everywhere. */
export function googleCalendarColor(
  calendars: GoogleCalendarState['calendars'] | undefined,
  id: string,
): string {
  // The colour follows the position in the list: the third calendar gets colorAt(2). Before the
  // list has loaded, position 0 is used.
  return colorAt(calendars?.findIndex((calendar) => calendar.id === id) ?? 0);
}

/** Keeps the Google events of a month up to date while the calendar is open. */
export function useGoogleCalendar(month: string) {
  // The initializer runs just for the first month; later months reach the same store through
  // showMonth.
  const [calendar] = useState(() => createGoogleCalendar(month));
  const view = useSyncExternalStore(calendar.subscribe, calendar.get);
  useEffect(() => calendar.follow(), [calendar]);
  useEffect(() => calendar.showMonth(month), [calendar, month]);
  const calendars = view.state?.calendars;
  const colorOf = useCallback(
    (calendarId: string) => googleCalendarColor(calendars, calendarId),
    [calendars],
  );
  const { events } = useMemo(() => monthOf(view, month), [view, month]);
  return { calendar, state: view.state, isLoading: view.isLoading, events, colorOf };
}
