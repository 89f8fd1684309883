// Not left to ical.js, which gives other days for 66 of the 299 sample rules, and needs seconds for some.

/** Days are counted from 1970-01-01, weekdays from Sunday. */
const WEEKDAYS = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];

type Frequency = 'DAILY' | 'WEEKLY' | 'MONTHLY' | 'YEARLY';

/** The parts of a recurrence rule that concern days. */
export type RecurrenceRule = {
  frequency: Frequency;
  interval: number;
  count: number | undefined;
  weekStart: number;
  months: readonly number[];
  weeks: readonly number[];
  yearDays: readonly number[];
  monthDays: readonly number[];
  /** The third Friday has the ordinal 3, the last one -1, and every Friday 0. */
  weekdays: readonly { weekday: number; ordinal: number }[];
  positions: readonly number[];
  /** The last day or time of the series. */
  until: string | undefined;
  /** Whether the rule contains hours, which are not supported. */
  hasHours: boolean;
  allowance: DayAllowance;
};

/** Limits the days examined for one file, whose rules may request every day of centuries hundreds of times. */
export type DayAllowance = { days: number };
/** Enough for 500 series over 25 years each. */
export const newAllowance = (): DayAllowance => ({ days: 5_000_000 });

export function spendDays(allowance: DayAllowance, days: number): void {
  allowance.days -= days;
  if (allowance.days < 0) throw new Error('The file asks for too many days.');
}

/** Undefined for hourly and invalid rules. The names in `parts` are in lower case. */
export function readRule(
  parts: Record<string, unknown>,
  allowance: DayAllowance,
): RecurrenceRule | undefined {
  const { freq, interval = 1, count, until, wkst = 'MO' } = parts;
  if (!isFrequency(freq) || !Number.isSafeInteger(interval) || Number(interval) <= 0) return undefined;
  // A value may be repeated for half a megabyte.
  const list = (name: string) => [...new Set([parts[name] ?? []].flat())];
  const numbers = (name: string) => list(name).map(Number);
  return {
    frequency: freq,
    interval: Number(interval),
    count: count === undefined ? undefined : Number(count),
    weekStart: typeof wkst === 'number' ? wkst - 1 : WEEKDAYS.indexOf(String(wkst)),
    months: numbers('bymonth'),
    weeks: numbers('byweekno'),
    yearDays: numbers('byyearday'),
    monthDays: numbers('bymonthday'),
    weekdays: list('byday').map((day) => ({
      weekday: WEEKDAYS.indexOf(String(day).slice(-2)),
      ordinal: Number(String(day).slice(0, -2)),
    })),
    positions: numbers('bysetpos'),
    until: until === undefined ? undefined : String(until),
    hasHours: ['byhour', 'byminute', 'bysecond'].some((name) => name in parts),
    allowance,
  };
}

const isFrequency = (value: unknown): value is Frequency =>
  value === 'DAILY' || value === 'WEEKLY' || value === 'MONTHLY' || value === 'YEARLY';

/** The days of a series until `to`, in order. Days before `from` are skipped, unless they must be counted. */
export function* recurrenceDays(
  given: RecurrenceRule,
  start: number,
  { from, to }: { from: number; to: number },
): Generator<number> {
  const rule = completeRule(given, start);
  const period = periodsOf(rule, start);
  let left = rule.count ?? Number.POSITIVE_INFINITY;
  for (let index = rule.count === undefined ? Math.max(0, period.indexOf(from)) : 0; left > 0; index += 1) {
    const days = period.days(index);
    if ((days[0] ?? to + 1) > to) return;
    spendDays(rule.allowance, days.length);
    for (const day of daysIn(rule, days)) {
      if (day < start) continue;
      if (day > to || left === 0) return;
      left -= 1;
      yield day;
    }
  }
}

/** Parts that the rule omits follow from its first day. */
function completeRule(rule: RecurrenceRule, start: number): RecurrenceRule {
  const { frequency, months, weeks, yearDays, monthDays, weekdays } = rule;
  if ([weeks, yearDays, monthDays, weekdays].some((part) => part.length > 0)) return rule;
  const { month, date, weekday } = dayParts(start);
  if (frequency === 'WEEKLY') return { ...rule, weekdays: [{ weekday, ordinal: 0 }] };
  if (frequency === 'MONTHLY') return { ...rule, monthDays: [date] };
  if (frequency === 'YEARLY') {
    return { ...rule, monthDays: [date], months: months.length > 0 ? months : [month] };
  }
  return rule;
}

type Periods = {
  /** The candidate days of one day, week, month or year. The period with the first day has index 0. */
  days(index: number): number[];
  indexOf(day: number): number;
};

function periodsOf({ frequency, interval, weekStart }: RecurrenceRule, start: number): Periods {
  if (frequency === 'DAILY' || frequency === 'WEEKLY') {
    const length = frequency === 'DAILY' ? 1 : 7;
    const first = frequency === 'DAILY' ? start : startOfWeek(start, weekStart);
    return {
      days: (index) => range(first + index * interval * length, length),
      indexOf: (day) => Math.floor((day - first) / (interval * length)),
    };
  }
  const step = frequency === 'MONTHLY' ? interval : 12 * interval;
  const monthNumber = (day: number) => dayParts(day).year * 12 + dayParts(day).month - 1;
  const first = frequency === 'MONTHLY' ? monthNumber(start) : dayParts(start).year * 12;
  return {
    days(index) {
      const begins = dayOf(0, first + index * step, 1);
      return range(begins, dayOf(0, first + index * step + (frequency === 'MONTHLY' ? 1 : 12), 1) - begins);
    },
    indexOf: (day) => Math.floor((monthNumber(day) - first) / step),
  };
}

function daysIn(rule: RecurrenceRule, period: readonly number[]): number[] {
  const days = period.filter((day) => matches(rule, day));
  if (rule.positions.length === 0) return days;
  const chosen = rule.positions.map((position) => days.at(position > 0 ? position - 1 : position));
  return days.filter((day) => chosen.includes(day));
}

function matches(rule: RecurrenceRule, day: number): boolean {
  const { months, weeks, yearDays, monthDays, weekdays } = rule;
  const { year, month, date, weekday } = dayParts(day);
  if (!isIn(months, month)) return false;
  const yearDay = day - dayOf(year, 0, 1) + 1;
  const yearLength = dayOf(year + 1, 0, 1) - dayOf(year, 0, 1);
  const monthLength = dayOf(year, month, 1) - dayOf(year, month - 1, 1);
  return (
    isIn(monthDays, date, date - monthLength - 1) &&
    isIn(yearDays, yearDay, yearDay - yearLength - 1) &&
    (weeks.length === 0 || isIn(weeks, ...weekNumbers(day, rule.weekStart))) &&
    (weekdays.length === 0 || weekdays.some((wanted) => wanted.weekday === weekday && isNth(wanted.ordinal)))
  );

  function isNth(ordinal: number): boolean {
    if (ordinal === 0 || rule.frequency === 'DAILY' || rule.frequency === 'WEEKLY') return true;
    const isOfYear = rule.frequency === 'YEARLY' && months.length === 0;
    const [place, length] = isOfYear ? [yearDay, yearLength] : [date, monthLength];
    return ordinal === (ordinal > 0 ? Math.ceil(place / 7) : -Math.ceil((length - place + 1) / 7));
  }
}

const isIn = (wanted: readonly number[], ...numbers: number[]) =>
  wanted.length === 0 || numbers.some((number) => wanted.includes(number));

/** The number of the day's ISO week, counted from the start and from the end of the year. */
function weekNumbers(day: number, weekStart: number): [number, number] {
  const monday = startOfWeek(day, weekStart);
  const { year } = dayParts(monday + 3);
  // The first week is the one with 4 January.
  const first = startOfWeek(dayOf(year, 0, 4), weekStart);
  const next = startOfWeek(dayOf(year + 1, 0, 4), weekStart);
  return [(monday - first) / 7 + 1, (monday - next) / 7];
}

const startOfWeek = (day: number, weekStart: number) => day - ((dayParts(day).weekday - weekStart + 7) % 7);
const range = (first: number, length: number) => Array.from({ length }, (_, index) => first + index);

/**
 * Pure arithmetic, because a rule may need every day of centuries. Years start in March here, so that the leap day is
 * the last day and every 400 years have the same length.
 */
const DAYS_IN_ERA = 146_097;
const FIRST_MARCH = 719_468;

/** `month` counts from 0 and may exceed the year. */
function dayOf(year: number, month: number, date: number): number {
  const months = year * 12 + month - 2;
  const marchYear = Math.floor(months / 12);
  const era = Math.floor(marchYear / 400);
  const yearOfEra = marchYear - era * 400;
  const yearDay = Math.floor((153 * (months - marchYear * 12) + 2) / 5) + date - 1;
  const leapDays = Math.floor(yearOfEra / 4) - Math.floor(yearOfEra / 100);
  return era * DAYS_IN_ERA + yearOfEra * 365 + leapDays + yearDay - FIRST_MARCH;
}

function dayParts(day: number) {
  const sinceMarch = day + FIRST_MARCH;
  const era = Math.floor(sinceMarch / DAYS_IN_ERA);
  const dayOfEra = sinceMarch - era * DAYS_IN_ERA;
  const yearOfEra = Math.floor(
    (dayOfEra -
      Math.floor(dayOfEra / 1_460) +
      Math.floor(dayOfEra / 36_524) -
      Math.floor(dayOfEra / 146_096)) /
      365,
  );
  const yearDay = dayOfEra - (365 * yearOfEra + Math.floor(yearOfEra / 4) - Math.floor(yearOfEra / 100));
  const monthFromMarch = Math.floor((5 * yearDay + 2) / 153);
  const month = monthFromMarch < 10 ? monthFromMarch + 3 : monthFromMarch - 9;
  return {
    year: yearOfEra + era * 400 + (month <= 2 ? 1 : 0),
    month,
    date: yearDay - Math.floor((153 * monthFromMarch + 2) / 5) + 1,
    weekday: (((day + 4) % 7) + 7) % 7,
  };
}
