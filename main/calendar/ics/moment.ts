import { DAY_MS } from '../calendar-events.ts';
import { localZone, namedZone, type TimeZone } from './time-zones.ts';

/** A day, or a time in a zone. */
export type Moment = {
  allDay: boolean;
  /** The local time, written as if it were UTC. */
  wall: number;
  instant: number;
  zone: TimeZone;
};
/** Days are local days, which may have 23 or 25 hours. `time` is added in milliseconds. */
export type Duration = { days: number; time: number };
/** The zones that a file defines, by name. */
export type Zones = ReadonlyMap<string, TimeZone>;

export const UNKNOWN_DATE = 'Неизвестная дата или часовой пояс.';

const UTC: TimeZone = (wall) => wall;

export function readMoment(value: unknown, allDay: boolean, zoneName: unknown, zones: Zones): Moment {
  const text = allDay ? String(value).slice(0, 10) : String(value);
  const isUtc = text.endsWith('Z');
  const wall = Date.parse(allDay ? text : `${text.replace('Z', '')}Z`);
  const zone = isUtc ? UTC : allDay || typeof zoneName !== 'string' ? localZone : knownZone(zoneName, zones);
  if (Number.isNaN(wall) || !zone) throw new Error(UNKNOWN_DATE);
  return { allDay, wall, instant: zone(wall), zone };
}

/** These are resolved here, because the system takes "BST" for Bangladesh. */
const ABBREVIATION = /^[A-Z]{3,4}$/;

function knownZone(name: string, zones: Zones): TimeZone | undefined {
  const described = zones.get(name);
  return described && ABBREVIATION.test(name) ? described : (namedZone(name) ?? described);
}

export const atClock = ({ allDay, zone }: Moment, wall: number): Moment => ({
  allDay,
  wall,
  instant: zone(wall),
  zone,
});

export function later(moment: Moment, { days, time }: Duration): Moment {
  if (moment.allDay) return atClock(moment, moment.wall + days * DAY_MS + time);
  const { wall, instant, ...clock } = days === 0 ? moment : atClock(moment, moment.wall + days * DAY_MS);
  return { ...clock, wall: wall + time, instant: instant + time };
}

/** Some calendars give a day of an all-day series as midnight in a zone or in UTC. */
export function wholeDay(moment: Moment): Moment {
  if (moment.allDay) return moment;
  const days = moment.wall / DAY_MS;
  const day = moment.zone === UTC ? Math.round(days) : Math.floor(days);
  return atClock({ ...moment, allDay: true, zone: localZone }, day * DAY_MS);
}

/** Some calendars omit the zone when they refer to a date of a series. */
export const withZoneOf = (series: Moment, moment: Moment): Moment =>
  moment.allDay || moment.zone !== localZone ? moment : atClock(series, moment.wall);

/** The same instant in the zone of the series. */
export function onClockOf(series: Moment, moment: Moment): Moment {
  const { zone } = series;
  const { instant } = moment;
  if (moment.allDay || series.allDay || moment.zone === zone) return moment;
  // Near a change to or from daylight saving, the first guess is an hour off.
  const guess = instant + (instant - zone(instant));
  return { ...moment, zone, wall: instant + (guess - zone(guess)) };
}

/** Returns a test for dates after the last one of a rule, which may be a day or a time. */
export function lastDate(until: string | undefined): (moment: Moment) => boolean {
  if (until === undefined) return () => false;
  const last = readMoment(until, !until.includes('T'), undefined, new Map());
  return ({ allDay, wall, instant }) => {
    if (allDay || last.allDay) return dayOf(wall) > dayOf(last.wall);
    return until.endsWith('Z') ? instant > last.instant : wall > last.wall;
  };
}

export const dayOf = (time: number) => Math.floor(time / DAY_MS);
