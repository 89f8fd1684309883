import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { UserError } from '../../shared/user-error.ts';
import { toLocalDateTime } from './event-time.ts';
import { addDays, currentMonth, monthStartNoon } from './months.ts';

const HOUR_MS = 3_600_000;

/** An event in the editor: the last day is included, and times are local. With an id it edits that event. */
export type CalendarEventForm = CalendarEvent & { id?: string };

/** Starts at the next quarter of an hour in the current month, otherwise at noon of the first day. */
export function newEventForm(month: string): CalendarEventForm {
  const start = month === currentMonth() ? new Date() : monthStartNoon(month);
  start.setMinutes(Math.ceil(start.getMinutes() / 15) * 15, 0, 0);
  const end = new Date(start.getTime() + HOUR_MS);
  return {
    title: '',
    start: toLocalDateTime(start),
    end: toLocalDateTime(end),
    allDay: false,
    location: '',
    description: '',
  };
}

export function toEventForm<Event extends CalendarEvent>(event: Event): Event {
  if (event.allDay) return { ...event, end: addDays(event.end, -1) };
  const local = (time: string) => toLocalDateTime(new Date(time));
  return { ...event, start: local(event.start), end: local(event.end) };
}

export function withAllDay(form: CalendarEventForm, allDay: boolean): CalendarEventForm {
  const [start, end] = [form.start.slice(0, 10), form.end.slice(0, 10)];
  if (allDay) return { ...form, allDay, start, end };
  return { ...form, allDay, start: start && `${start}T09:00:00`, end: end && `${end}T10:00:00` };
}

/** The event's time before the start that is currently being typed. */
export type SettledTime = Pick<CalendarEventForm, 'start' | 'end' | 'allDay'> & {
  /** Set when the user has typed the end. */
  hasOwnEnd: boolean;
};

/**
 * The end for a new start. The event keeps its length, but a typed end stays as long as it is later. While a date is
 * being typed, every intermediate value is compared with the same settled time.
 */
export function endAfterStart({ start: from, end, allDay, hasOwnEnd }: SettledTime, start: string): string {
  const length = Date.parse(end) - Date.parse(from);
  if (!(start && length >= 0) || (hasOwnEnd && start <= end)) return end;
  const moved = new Date(Date.parse(start) + length);
  return allDay ? moved.toISOString().slice(0, 10) : toLocalDateTime(moved);
}

/** The event to save. Times that were not edited keep their stored text. */
export function fromEventForm(form: CalendarEventForm, edited?: CalendarEvent): CalendarEvent {
  const { title, allDay, location, description } = form;
  const known = edited?.allDay === allDay ? { stored: edited, shown: toEventForm(edited) } : undefined;
  const start = allDay ? (day: string) => day : localInputToInstant;
  const end = allDay ? (day: string) => addDays(day, 1) : localInputToInstant;
  return {
    title,
    start: form.start === known?.shown.start ? known.stored.start : start(form.start),
    end: form.end === known?.shown.end ? known.stored.end : end(form.end),
    allDay,
    location,
    description,
  };
}

/** In the hour skipped by daylight saving, a time is read back as another one. */
function localInputToInstant(text: string): string {
  const time = new Date(text);
  const complete = text.length === 16 ? `${text}:00` : text;
  if (Number.isNaN(time.getTime()) || toLocalDateTime(time) !== complete) {
    throw new UserError('Укажите допустимое местное время. Проверьте дату и переход на летнее время.');
  }
  return time.toISOString();
}
