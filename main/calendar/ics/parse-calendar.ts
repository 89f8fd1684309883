import { hash } from 'node:crypto';
import { setImmediate as otherWork } from 'node:timers/promises';
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import { cutText } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import { DAY_MS, MAX_EVENT_COUNT, normalizeEvent } from '../calendar-events.ts';
import { readable } from '../readable.ts';
import { decodeFile } from './calendar-file.ts';
import {
  changedDate,
  expandSeries,
  MAX_OCCURRENCES,
  type Occurrence,
  singleOccurrence,
} from './expand-series.ts';
import type { Moment } from './moment.ts';
import { type CalendarSeries, type EventPart, readCalendarFile } from './read-events.ts';

const IMPORT_PAST_DAYS = 7;
const IMPORT_FUTURE_DAYS = 180;

export type EventSource = {
  /** Identifies the event or series; empty if the file has none. */
  uid: string;
  /** The time and number of the organiser's last change, then "date" for a single date of a series. See `isLater`. */
  version: string;
  /**
   * The day that the rule of the series gives, on the organiser's clock. A date may have been moved to another one. Missing
   * in a change that was sent without its series.
   */
  day?: string;
};
export type ImportedEvent = CalendarEvent & { sourceKey: string; source: EventSource };
export type ParsedCalendar = {
  events: ImportedEvent[];
  skipped: number;
  series: number;
  limited: boolean;
  /** Changed dates whose series is not in the file. They also count as skipped. */
  changes: ImportedEvent[];
  covered: CoveredTime[];
};
/** Between `from` and `to`, the event or series has no dates except those in the file. */
export type CoveredTime = EventSource & {
  from: string;
  to: string;
  /** The event, if it isn't a series. */
  single?: ImportedEvent | undefined;
};

/** Reads an iCalendar file. Of a series, the dates of the next half year are imported. */
export async function parseCalendar(content: unknown, now = new Date()): Promise<ParsedCalendar> {
  const file = readCalendarFile(decodeFile(content));
  if (file.method === 'CANCEL' || file.method === 'REPLY') {
    throw new UserError('Этот файл содержит отмену или ответ на приглашение. Импорт событий не выполнялся.');
  }
  if (file.events.length === 0) {
    throw new UserError('В файле .ics не удалось прочитать события.');
  }
  const window = {
    from: new Date(now.getFullYear(), now.getMonth(), now.getDate() - IMPORT_PAST_DAYS).getTime(),
    to: new Date(now.getFullYear(), now.getMonth(), now.getDate() + IMPORT_FUTURE_DAYS + 1).getTime() - 1,
  };
  const parsed: ParsedCalendar = {
    events: [],
    skipped: 0,
    series: 0,
    limited: false,
    changes: [],
    covered: [],
  };
  for (const series of file.events) {
    if (parsed.events.length === MAX_EVENT_COUNT) {
      parsed.limited = true;
      break;
    }
    const { main } = series;
    if (main.has('recurrence-id')) {
      parsed.skipped += 1;
      parsed.changes.push(...(readable(() => changeAlone(main)) ?? []));
    } else addDates(parsed, series, window);
    // Other work can run between the series.
    await otherWork();
  }
  return parsed;
}

type Window = { from: number; to: number };

function addDates(parsed: ParsedCalendar, series: CalendarSeries, window: Window): void {
  const { main } = series;
  const occurrences = readable(() => occurrencesOf(series, window));
  if (!occurrences?.length) parsed.skipped += 1;
  else if (main.has('rrule')) parsed.series += 1;
  if (!occurrences) return;

  const limit = Math.min(MAX_OCCURRENCES, MAX_EVENT_COUNT - parsed.events.length);
  const isCut = occurrences.length > limit;
  const before = parsed.events.length;
  if (isCut) parsed.limited = true;
  for (const occurrence of occurrences.slice(0, limit)) {
    const event = occurrence && importedEvent(occurrence, main);
    if (event) parsed.events.push(event);
    else parsed.skipped += 1;
  }
  const from = new Date(window.from).toISOString();
  const to = new Date(window.to).toISOString();
  const single = main.has('rrule') ? undefined : parsed.events[before];
  parsed.covered.push({
    ...sourceOf(main, main),
    from,
    to: (isCut && parsed.events.at(-1)?.start) || to,
    single,
  });
}

/** Undefined for entries that can't be imported: cancelled events, additional dates beside a rule, and hourly rules. */
function occurrencesOf(series: CalendarSeries, window: Window): (Occurrence | undefined)[] | undefined {
  const { main } = series;
  if (isCancelled(main) || main.has('rdate')) return undefined;
  if (!main.has('rrule')) return [singleOccurrence(main)];
  const rule = main.rule();
  return rule && !rule.hasHours ? expandSeries(series, rule, window) : undefined;
}

/**
 * A changed date without its series, as most calendars send it. A change of all later dates is skipped, because only
 * the series knows them.
 */
function changeAlone(change: EventPart): ImportedEvent[] {
  if (change.changesLaterDates()) return [];
  const occurrence = singleOccurrence(change);
  return changedDate(change, occurrence.start).flatMap(
    (planned) => importedEvent({ ...occurrence, planned }, change) ?? [],
  );
}

const isCancelled = (part: EventPart) => part.text('status').toUpperCase() === 'CANCELLED';

function importedEvent(occurrence: Occurrence, main: EventPart): ImportedEvent | undefined {
  const { start, end, description, planned } = occurrence;
  if (isCancelled(description)) return undefined;
  const text = (name: string, limit: number) =>
    cutText((description.text(name) || main.text(name)).replaceAll('\0', '').trim(), limit);
  const { allDay } = start;
  return readable(() => {
    const event = normalizeEvent({
      title: text('summary', 200) || 'Событие без названия',
      start: allDay ? allDayKey(start) : instantOf(start),
      end: allDay ? allDayEnd(start, end) : instantOf(end ?? start),
      allDay,
      location: text('location', 240),
      description: text('description', 1_800),
    });
    const source = { ...sourceOf(description, main), ...(main.has('rrule') && { day: allDayKey(planned) }) };
    return { ...event, sourceKey: sourceKey(event, planned, main), source };
  });
}

const allDayKey = ({ wall }: Moment) => new Date(wall).toISOString().slice(0, 10);
const instantOf = ({ instant }: Moment) => new Date(instant).toISOString();

function allDayEnd(start: Moment, end: Moment | undefined): string {
  if (end && allDayKey(end) > allDayKey(start)) return allDayKey(end);
  return allDayKey({ ...start, wall: start.wall + DAY_MS });
}

/** The same for every import of the file, so that nothing is imported twice. */
function sourceKey(event: CalendarEvent, planned: Moment, main: EventPart): string {
  const uid = main.text('uid');
  const { title, start, end, location } = event;
  const isDateOfSeries = main.has('rrule') || main.has('recurrence-id');
  const key = isDateOfSeries ? (planned.allDay ? allDayKey(planned) : instantOf(planned)) : '';
  const identity = uid ? ['uid', uid, key] : ['value', title, start, end, location];
  return hash('sha256', JSON.stringify(identity));
}

function sourceOf(described: EventPart, main: EventPart): EventSource {
  const uid = main.text('uid');
  return { uid: uid && hash('sha256', uid, 'base64url'), version: described.version() };
}
