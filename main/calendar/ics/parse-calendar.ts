import { hash } from 'node:crypto';
import { setImmediate as otherWork } from 'node:timers/promises';
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import { cutText } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { DAY_MS, MAX_EVENT_COUNT, normalizeEvent } from '../calendar-events.ts';
import { decodeFile } from './calendar-file.ts';
import { expandSeries, type Occurrence, singleOccurrence } from './expand-series.ts';
import type { Moment } from './moment.ts';
import { type CalendarFile, type CalendarSeries, type EventPart, readCalendarFile } from './read-events.ts';

const MAX_OCCURRENCES = 200;
const IMPORT_PAST_DAYS = 7;
const IMPORT_FUTURE_DAYS = 180;
const MAX_BUSY_MS = 20;

type ImportedEvent = CalendarEvent & { sourceKey: string };
type ParsedCalendar = {
  events: ImportedEvent[];
  skipped: number;
  series: number;
  limited: boolean;
};

/** Reads the events of an iCalendar file. A series becomes its dates of the next half year. */
export async function parseCalendar(content: unknown, now = new Date()): Promise<ParsedCalendar> {
  const file = readFile(decodeFile(content));
  if (file.method === 'CANCEL' || file.method === 'REPLY') {
    throw new UserError('Этот файл содержит отмену или ответ на приглашение. Импорт событий не выполнялся.');
  }
  if (file.events.length === 0 && file.unreadable === 0) {
    throw new UserError('В файле .ics не удалось прочитать события.');
  }
  const window = {
    from: new Date(now.getFullYear(), now.getMonth(), now.getDate() - IMPORT_PAST_DAYS).getTime(),
    to: new Date(now.getFullYear(), now.getMonth(), now.getDate() + IMPORT_FUTURE_DAYS + 1).getTime() - 1,
  };
  const parsed: ParsedCalendar = { events: [], skipped: file.unreadable, series: 0, limited: false };
  let pause = performance.now() + MAX_BUSY_MS;
  for (const series of file.events) {
    if (parsed.events.length === MAX_EVENT_COUNT) {
      parsed.limited = true;
      break;
    }
    const occurrences = occurrencesOf(series, window);
    const isSeries = series.main.has('rrule');
    if (occurrences.length === 0) parsed.skipped += 1;
    else if (isSeries) parsed.series += 1;

    const limit = Math.min(MAX_OCCURRENCES, MAX_EVENT_COUNT - parsed.events.length);
    if (occurrences.length > limit) parsed.limited = true;
    for (const occurrence of occurrences.slice(0, limit)) {
      const event = normalizeOccurrence(occurrence, series.main);
      if (event) parsed.events.push(event);
      else parsed.skipped += 1;
    }
    // Each of them may bring time zones of its own.
    if (isSeries || performance.now() > pause) {
      await otherWork();
      pause = performance.now() + MAX_BUSY_MS;
    }
  }
  return parsed;
}

function readFile(text: string): CalendarFile {
  try {
    return readCalendarFile(text);
  } catch (cause) {
    throw new UserError('Не удалось прочитать файл iCalendar.', { cause });
  }
}

/** None for what can't be imported: cancelled and unreadable events, and dates that a list adds to a rule. */
function occurrencesOf(series: CalendarSeries, window: { from: number; to: number }): Occurrence[] {
  const { main } = series;
  if (isCancelled(main) || main.has('recurrence-id') || main.has('rdate')) return [];
  try {
    if (!main.has('rrule')) return [singleOccurrence(main)];
    const rule = main.rule()?.rule;
    return rule ? expandSeries(series, rule, window) : [];
  } catch {
    return [];
  }
}

const isCancelled = (part: EventPart) => part.text('status').toUpperCase() === 'CANCELLED';

function normalizeOccurrence(
  { start, end, description, planned }: Occurrence,
  main: EventPart,
): ImportedEvent | undefined {
  if (isCancelled(description)) return undefined;
  const text = (name: string, limit: number) =>
    cutText((description.text(name) || main.text(name)).replaceAll('\0', '').trim(), limit);
  try {
    const { allDay } = start;
    const event = normalizeEvent({
      title: text('summary', 200) || 'Событие без названия',
      start: allDay ? allDayKey(start) : instantOf(start),
      end: allDay ? allDayEnd(start, end) : instantOf(end ?? start),
      allDay,
      location: text('location', 240),
      description: text('description', 1_800),
    });
    return { ...event, sourceKey: sourceKey(event, planned, main) };
  } catch {
    return undefined;
  }
}

const allDayKey = ({ wall }: Moment) => new Date(wall).toISOString().slice(0, 10);
const instantOf = ({ instant }: Moment) => new Date(instant).toISOString();

function allDayEnd(start: Moment, end: Moment | undefined): string {
  if (end && allDayKey(end) > allDayKey(start)) return allDayKey(end);
  return allDayKey({ ...start, wall: start.wall + DAY_MS });
}

/** Stays the same when the file is imported again, so that nothing comes in twice. */
function sourceKey(event: CalendarEvent, planned: Moment, main: EventPart): string {
  const uid = main.text('uid');
  const { title, start, end, location } = event;
  const key = main.has('rrule') ? (planned.allDay ? allDayKey(planned) : instantOf(planned)) : '';
  const identity = uid ? ['uid', uid, key] : ['value', title, start, end, location];
  return hash('sha256', JSON.stringify(identity));
}
