import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { toLocalDateTimeInput } from '../kit/controls/local-date-time.ts';
import { dateFormat } from '../kit/date-format.ts';
import { addDays, localDay } from './months.ts';

const writeDay = dateFormat({ weekday: 'short', day: 'numeric', month: 'long' });
const writeTime = dateFormat({ hour: '2-digit', minute: '2-digit' });

type EventTime = Pick<CalendarEvent, 'start' | 'end' | 'allDay'>;

export const formatAgendaDay = (day: string): string => writeDay(new Date(`${day}T12:00:00`));

export function formatEventTimeRange({ start, end, allDay }: EventTime): string {
  if (allDay) {
    const lastDay = addDays(end, -1);
    return lastDay === start ? 'Весь день' : `Весь день · до ${formatAgendaDay(lastDay)}`;
  }
  const [from, to] = [new Date(start), new Date(end)];
  const [fromTime, toTime] = [writeTime(from), writeTime(to)];
  const lastDay = localDay(to);
  if (localDay(from) !== lastDay) return `${fromTime} — ${formatAgendaDay(lastDay)}, ${toTime}`;
  return fromTime === toTime ? fromTime : `${fromTime}–${toTime}`;
}

/** A text that sorts events by day, with all-day events first. */
export function agendaSortKey({ start, allDay }: Pick<EventTime, 'start' | 'allDay'>): string {
  return allDay ? start : toLocalDateTime(new Date(start));
}

/** With seconds, as the editor stores it. */
export const toLocalDateTime = (date: Date): string =>
  `${toLocalDateTimeInput(date)}:${String(date.getSeconds()).padStart(2, '0')}`;

export function isOver({ end, allDay }: EventTime, now: Date): boolean {
  return allDay ? end <= localDay(now) : Date.parse(end) < now.getTime();
}
