import type { ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import type { GoogleCalendarEvent } from '../../shared/calendar/google-calendar.ts';
import { agendaSortKey } from './event-time.ts';

/** These events fill any dialog. */
const FIRST_EVENTS = 24;

export type AgendaEvent = ListedCalendarEvent | GoogleCalendarEvent;

export const isGoogleEvent = (event: AgendaEvent): event is GoogleCalendarEvent => 'source' in event;

export type AgendaDay = {
  /** "YYYY-MM-DD"; empty for events that began in an earlier month. */
  day: string;
  goesOn: boolean;
  events: AgendaEvent[];
  /** Whether the day is visible when the calendar opens. */
  isFirst: boolean;
};

/** The events in display order, grouped by the day on which they begin. */
export function agendaDays(events: readonly AgendaEvent[], month: string): AgendaDay[] {
  const inOrder = events
    .map((event) => ({ event, key: agendaSortKey(event) }))
    .sort((one, other) => Number(one.key > other.key) - Number(one.key < other.key));
  const days: AgendaDay[] = [];
  for (const [index, { event, key }] of inOrder.entries()) {
    const goesOn = key.slice(0, 7) < month;
    const day = goesOn ? '' : key.slice(0, 10);
    const last = days.at(-1);
    if (last?.day === day) last.events.push(event);
    else days.push({ day, goesOn, events: [event], isFirst: index < FIRST_EVENTS });
  }
  return days;
}
