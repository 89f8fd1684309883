import { DAY_MS } from '../calendar-events.ts';
import { readable } from '../readable.ts';
import {
  atClock,
  type Duration,
  dayOf,
  lastDate,
  later,
  type Moment,
  onClockOf,
  UNKNOWN_DATE,
  wholeDay,
  withZoneOf,
} from './moment.ts';
import type { CalendarSeries, EventPart } from './read-events.ts';
import { type RecurrenceRule, recurrenceDays } from './recurrence.ts';

/** At most this many dates of a series are imported. */
export const MAX_OCCURRENCES = 200;

/** One date of an event or series, with the part of the file that describes it. */
export type Occurrence = {
  start: Moment;
  end: Moment | undefined;
  description: EventPart;
  /** The date according to the series' rule. */
  planned: Moment;
};

export function singleOccurrence(description: EventPart): Occurrence & { length: Duration | undefined } {
  const start = description.moment('dtstart');
  if (!start) throw new Error(UNKNOWN_DATE);
  const end = description.moment('dtend');
  const length = end
    ? { days: 0, time: start.allDay ? end.wall - start.wall : end.instant - start.instant }
    : description.duration();
  return { start, end: end ?? (length && later(start, length)), length, description, planned: start };
}

/** The dates of the series that a change refers to. */
export function changedDate(change: EventPart, start: Moment): Moment[] {
  return change.datesOfSeries('recurrence-id').map((moment) => plannedFor(start, moment));
}

const plannedFor = (start: Moment, moment: Moment) =>
  start.allDay ? wholeDay(moment) : onClockOf(start, withZoneOf(start, moment));

/**
 * The dates of a series within the window, without excluded and with changed ones. A date moved to an invalid time is
 * undefined.
 */
export function expandSeries(
  { main, changes }: CalendarSeries,
  rule: RecurrenceRule,
  window: { from: number; to: number },
): (Occurrence | undefined)[] {
  const original = singleOccurrence(main);
  const { start } = original;
  const isAfterLast = lastDate(rule.until);
  const touches = ({ start: begin, end }: Pick<Occurrence, 'start' | 'end'>) =>
    begin.instant <= window.to && (begin.instant >= window.from || (end ?? begin).instant > window.from);

  const taken = new Set(main.datesOfSeries('exdate').map((moment) => nameOf(plannedFor(start, moment))));
  const changed: ReturnType<typeof singleOccurrence>[] = [];
  const lost: undefined[] = [];
  for (const change of changes) {
    const occurrence = readable(() => singleOccurrence(change));
    for (const planned of changedDate(change, start)) {
      taken.add(nameOf(planned));
      if (occurrence) changed.push({ ...occurrence, planned });
      else if (touches({ start: planned, end: undefined })) lost.push(undefined);
    }
  }

  const patterns = [original, ...changed.filter(({ description }) => description.changesLaterDates())]
    .map((one) => patternOf(one, start, window))
    .sort((one, other) => one.first - other.first);
  const days = {
    from: Math.min(...patterns.map(({ from }) => from)),
    to: Math.max(...patterns.map(({ to }) => to)),
  };
  const regular: Occurrence[] = [];
  const first = dayOf(start.wall);
  for (const day of recurrenceDays(rule, first, days)) {
    const pattern = patterns.findLast((one) => one.first <= day);
    if (!pattern || day < pattern.from || day > pattern.to) continue;
    const planned = atClock(start, start.wall + (day - first) * DAY_MS);
    if (isAfterLast(planned)) break;
    // In a series with times, whole days can be excluded as well.
    if (taken.has(nameOf(planned)) || taken.has(nameOf({ ...planned, allDay: true }))) continue;
    const occurrence = pattern.dateOf(planned, day);
    if (touches(occurrence)) regular.push(occurrence);
    if (regular.length > MAX_OCCURRENCES) break;
  }
  const occurrences: Occurrence[] = [...changed.filter(touches), ...regular];
  return [...occurrences.sort((one, other) => one.start.instant - other.start.instant), ...lost];
}

/** Describes the dates of a series from this one on. Days are counted from 1970-01-01. */
function patternOf(
  { start, length, description, planned }: ReturnType<typeof singleOccurrence>,
  seriesStart: Moment,
  window: { from: number; to: number },
) {
  const first = dayOf(onClockOf(seriesStart, planned).wall);
  const begin = onClockOf(seriesStart, start);
  const moved = dayOf(begin.wall) - first;
  const lasts = length ? length.days + Math.ceil(length.time / DAY_MS) : 0;
  return {
    first,
    /** The planned days that can touch the window, with a day more on each side for time zones. */
    from: dayOf(window.from) - moved - lasts - 1,
    to: dayOf(window.to) - moved + 1,
    dateOf(planned: Moment, day: number): Occurrence {
      const itsStart = atClock(begin, begin.wall + (day - first) * DAY_MS);
      return { start: itsStart, end: length && later(itsStart, length), description, planned };
    },
  };
}

const nameOf = ({ allDay, wall, instant }: Moment) => (allDay ? `day ${dayOf(wall)}` : `moment ${instant}`);
