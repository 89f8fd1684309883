import { findIana } from 'windows-iana';
import { DAY_MS } from '../calendar-events.ts';
import { type RecurrenceRule, recurrenceDays } from './recurrence.ts';

/**
 * Gives the instant of a wall-clock time, which is written as if it were UTC. A time that occurs twice means the first
 * one, and one that a clock change leaves out counts as if the change had not been yet.
 */
export type TimeZone = (wall: number) => number;

/** One kind of time that a file defines for its zone: summer or standard time, with the moments it begins. */
export type ZoneChange = {
  /** In milliseconds, before and after. */
  offsetFrom: number;
  offsetTo: number;
  start: number;
  rule: RecurrenceRule | undefined;
  others: readonly number[];
};

/** The computer's own zone, for times that name none. */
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
const known = new Map<string, TimeZone | undefined>();

/** A zone of the system's database, also under the name that Windows has for it. */
export function namedZone(name: string): TimeZone | undefined {
  if (known.size > 1_000) known.clear();
  if (!known.has(name)) known.set(name, systemZone(name) ?? findIana(name).map(systemZone)[0]);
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

/** The zone as a file itself describes it. */
export function describedZone(changes: readonly ZoneChange[]): TimeZone | undefined {
  const [earliest] = changes.toSorted((one, other) => one.start - other.start);
  if (!earliest) return undefined;
  return (wall) => {
    let latest = { begin: Number.NEGATIVE_INFINITY, offset: earliest.offsetFrom };
    for (const change of changes) {
      const begin = lastBegin(change, wall);
      if (begin > latest.begin) latest = { begin, offset: change.offsetTo };
    }
    return wall - latest.offset;
  };
}

/** When this kind of time began for the last time up to the wall-clock time. */
function lastBegin({ start, rule, others, offsetFrom, offsetTo }: ZoneChange, wall: number): number {
  // The hour that the clock leaves out still belongs to the time before.
  const now = wall - Math.max(0, offsetTo - offsetFrom);
  const begins = [start, ...others];
  if (rule && now >= start) {
    const day = Math.floor(start / DAY_MS);
    const to = Math.floor(now / DAY_MS);
    for (const next of recurrenceDays(rule, day, { from: to - TWO_YEARS, to })) {
      begins.push(start + (next - day) * DAY_MS);
    }
  }
  return Math.max(...begins.filter((begin) => begin <= now));
}
