import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { isRecord } from '../../shared/records.ts';
import { matches } from '../../shared/text.ts';
import { UserError } from '../../shared/user-error.ts';

export const DAY_MS = 86_400_000;
export const MAX_EVENT_COUNT = 500;

const DAY = /^\d{4}-\d\d-\d\d$/;
const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
const MONTH = /^(?:19\d\d|2[01]\d\d|2200)-(?:0[1-9]|1[0-2])$/;

/** Returns an event with exactly its six members, or throws an error that says what is wrong. */
export function normalizeEvent(input: unknown): CalendarEvent {
  if (!isRecord(input) || typeof input.allDay !== 'boolean') {
    throw new UserError('Некорректное событие календаря.');
  }
  const { allDay } = input;
  const start = validDate(input.start, allDay);
  const end = validDate(input.end, allDay);
  // Both forms have a fixed width, so they can be compared as text.
  if (end < start || (allDay && end === start)) {
    throw new UserError('Окончание события должно быть после начала.');
  }
  return {
    title: safeText(input.title, 'название', 200, true),
    start,
    end,
    allDay,
    location: safeText(input.location ?? '', 'место', 240),
    description: safeText(input.description ?? '', 'заметки', 1_800),
  };
}

function validDate(value: unknown, allDay: boolean): string {
  if (typeof value !== 'string' || !(allDay ? DAY : INSTANT).test(value)) {
    throw new UserError('Укажите корректную дату события.');
  }
  const time = new Date(value);
  // `Date` accepts impossible dates such as 30 February, but changes their text.
  const exists = !Number.isNaN(time.getTime()) && time.toISOString().startsWith(value);
  const year = time.getUTCFullYear();
  if (!exists || year < 1900 || year > 2200) {
    throw new UserError('Поддерживаются даты событий с 1900 по 2200 год.');
  }
  return value;
}

function safeText(value: unknown, name: string, limit: number, required = false): string {
  const isFit =
    typeof value === 'string' &&
    value.length <= limit &&
    !value.includes('\0') &&
    !(required && value.trim() === '');
  if (!isFit) throw new UserError(`Некорректное поле календаря: ${name}.`);
  return value.trim();
}

/** Whether an event from another program can be shown. An invalid one is left out, so that the others are still listed. */
export function isDrawable(value: unknown): value is CalendarEvent {
  const { title, start, end, allDay, location = '', description = '' } = isRecord(value) ? value : {};
  const isTime = (time: unknown) =>
    matches(time, /^\d{4}-\d\d-\d\d/) && !Number.isNaN(Date.parse(allDay ? `${time}T12:00:00` : time));
  return (
    typeof allDay === 'boolean' &&
    [title, location, description].every((text) => typeof text === 'string') &&
    isTime(start) &&
    isTime(end)
  );
}

/** A month in this computer's time zone. `next` and `nextDay` are exclusive ends. */
export type MonthWindow = { first: Date; next: Date; firstDay: string; nextDay: string };

export function monthWindow(month: unknown): MonthWindow {
  if (typeof month !== 'string' || !MONTH.test(month)) throw new UserError('Укажите месяц календаря.');
  const [year = 0, number = 0] = month.split('-').map(Number);
  const first = new Date(year, number - 1, 1);
  const next = new Date(year, number, 1);
  return { first, next, firstDay: localDay(first), nextDay: localDay(next) };
}

export function localDay(time: Date): string {
  const padded = (value: number, width: number) => String(value).padStart(width, '0');
  return [padded(time.getFullYear(), 4), padded(time.getMonth() + 1, 2), padded(time.getDate(), 2)].join('-');
}

type EventTime = Pick<CalendarEvent, 'start' | 'end' | 'allDay'>;

export function occursIn({ start, end, allDay }: EventTime, window: MonthWindow): boolean {
  if (allDay) return start < window.nextDay && end > window.firstDay;
  const begins = Date.parse(start);
  const first = window.first.getTime();
  return begins < window.next.getTime() && (Date.parse(end) > first || begins === first);
}

/** A text that sorts events by day, with all-day events first. */
export function displayOrder({ start, allDay }: Pick<CalendarEvent, 'start' | 'allDay'>): string {
  return allDay ? `${start}T00:00` : `${localDay(new Date(start))}T${start}`;
}

export function inDisplayOrder<Event extends Pick<CalendarEvent, 'start' | 'allDay'>>(
  events: readonly Event[],
): Event[] {
  return events
    .map((event) => ({ event, key: displayOrder(event) }))
    .sort((one, other) => Number(one.key > other.key) - Number(one.key < other.key))
    .map(({ event }) => event);
}
