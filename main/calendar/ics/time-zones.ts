import { zoneOfWindows } from '../../kit/system/windows-zones.ts';
import { DAY_MS } from '../calendar-events.ts';
import { type DayAllowance, type RecurrenceRule, recurrenceDays, spendDays } from './recurrence.ts';

/**
 * Converts a local time, written as if it were UTC, to its instant. A time that occurs twice means the first one. A
 * time skipped by daylight saving is read as if the clock had not changed yet.
 */
export type TimeZone = (wall: number) => number;

/** Standard or daylight time as defined in a file, with the times when it begins. */
export type ZoneChange = {
  /** The offsets before and after the change, in milliseconds. */
  offsetFrom: number;
  offsetTo: number;
  start: number;
  rule: RecurrenceRule | undefined;
  /** Whether the rule has ended at this local time. */
  isOver: (wall: number) => boolean;
  others: readonly number[];
};

/** The computer's own zone, for times without a zone. */
export const localZone: TimeZone = (wall) => {
  const time = new Date(wall);
  return new Date(
    time.getUTCFullYear(),
    time.getUTCMonth(),
    time.getUTCDate(),
    time.getUTCHours(),
    time.getUTCMinutes(),
    time.getUTCSeconds(),
  ).getTime();
};

const TWO_YEARS = 731;
/** Clock changes are computed and cached per year. */
const YEAR_MS = 366 * DAY_MS;
const known = new Map<string, TimeZone | undefined>();

/** A zone of the system's database, by its own name or the one that Windows uses. */
export function namedZone(name: string): TimeZone | undefined {
  if (known.size > 1_000) known.clear();
  if (!known.has(name)) known.set(name, systemZone(zoneOfWindows(name) ?? name));
  return known.get(name);
}

function systemZone(name: string): TimeZone | undefined {
  let format: Intl.DateTimeFormat;
  try {
    format = new Intl.DateTimeFormat('en-US', {
      timeZone: name,
      hourCycle: 'h23',
      era: 'short',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
      second: 'numeric',
    });
  } catch {
    return undefined;
  }
  const offsetAt = (instant: number) => {
    const parts = Object.fromEntries(format.formatToParts(instant).map(({ type, value }) => [type, value]));
    const [year = 0, month = 0, ...rest] = ['year', 'month', 'day', 'hour', 'minute', 'second'].map((part) =>
      Number(parts[part]),
    );
    return Date.UTC(year, month - 1, ...rest) - Math.floor(instant / 1_000) * 1_000;
  };
  return (wall) => {
    const before = offsetAt(wall - DAY_MS);
    const after = offsetAt(wall + DAY_MS);
    return (
      [before, after].map((offset) => wall - offset).find((time) => offsetAt(time) === wall - time) ??
      wall - before
    );
  };
}

/** A zone defined in a file. Undefined if the definition is invalid. */
export function describedZone(changes: readonly ZoneChange[], allowance: DayAllowance): TimeZone | undefined {
  const [earliest] = changes.toSorted((one, other) => one.start - other.start);
  if (!earliest) return undefined;
  const years = new Map<number, ClockChange[]>();
  return (wall) => {
    const year = Math.floor(wall / YEAR_MS);
    const known = years.get(year) ?? clockChanges(changes, year * YEAR_MS, allowance);
    years.set(year, known);
    return wall - (known.findLast(({ from }) => from <= wall)?.offset ?? earliest.offsetFrom);
  };
}

/** `from` is the first local time after the change. */
type ClockChange = { begin: number; from: number; offset: number };

/** The clock changes of one year from this time on, and the last one before it. */
function clockChanges(changes: readonly ZoneChange[], first: number, allowance: DayAllowance): ClockChange[] {
  const next = first + YEAR_MS;
  const ordered = changes
    .flatMap((change) => {
      const { offsetFrom, offsetTo, others } = change;
      spendDays(allowance, 1 + others.length);
      // The hour skipped by the change still counts as the time before it.
      const leftOut = Math.max(0, offsetTo - offsetFrom);
      return beginsOf(change, first, next).map((begin) => ({
        begin,
        from: begin + leftOut,
        offset: offsetTo,
      }));
    })
    .filter(({ from }) => from < next)
    .sort((one, other) => one.begin - other.begin);
  const last = ordered.findLastIndex(({ from }) => from <= first);
  return ordered.slice(Math.max(0, last));
}

function beginsOf({ start, rule, isOver, others }: ZoneChange, first: number, next: number) {
  const begins = [start, ...others];
  if (!rule || start >= next) return begins;
  const day = Math.floor(start / DAY_MS);
  const days = { from: Math.floor(first / DAY_MS) - TWO_YEARS, to: Math.floor(next / DAY_MS) };
  for (const one of recurrenceDays(rule, day, days)) {
    const begin = start + (one - day) * DAY_MS;
    if (isOver(begin)) break;
    begins.push(begin);
  }
  return begins;
}
