import ICAL from 'ical.js';
import { DAY_MS } from '../calendar-events.ts';
import { type JsonComponent, type JsonProperty, parseComponents } from './parse-components.ts';
import { type RecurrenceRule, readRule, recurrenceDays } from './recurrence.ts';
import { describedZone, localZone, namedZone, type TimeZone, type ZoneChange } from './time-zones.ts';

/** A day, or a moment on the clock of its zone. */
export type Moment = {
  allDay: boolean;
  /** The clock's time, written as if it were UTC. */
  wall: number;
  instant: number;
  zone: TimeZone;
};
/** One date of an event or a series, and the part of the file that describes it. */
export type Occurrence = { start: Moment; end: Moment | undefined; description: EventPart };

/** Some calendars write several calendars into one file. */
export type CalendarFile = { method: string; events: CalendarSeries[]; unreadable: number };
/** An event with those of its dates that were changed one by one. */
export type CalendarSeries = { main: EventPart; changes: EventPart[] };

/** One VEVENT. Its dates are read when they are needed, so that a bad one fails only its own event. */
export type EventPart = {
  has(name: string): boolean;
  /** Empty when the property is missing or no text. */
  text(name: string): string;
  moment(name: string): Moment | undefined;
  moments(name: string): Moment[];
  rule(): { parts: Record<string, unknown>; rule: RecurrenceRule | undefined } | undefined;
  /** From start to end, in milliseconds, where the event names it instead of an end. */
  duration(): number | undefined;
};

const UNKNOWN_DATE = 'Неизвестная дата или часовой пояс.';

export function readCalendarFile(text: string): CalendarFile {
  const { components, unreadable } = parseComponents(text);
  const calendars = components.filter(([name]) => name === 'vcalendar');
  const parts = calendars.flatMap((calendar) => {
    const zones = zonesOf(calendar);
    return calendar[2].filter(([name]) => name === 'vevent').map((event) => eventPart(event, zones));
  });
  const method = calendars.map(([, properties]) => propertyText(properties, 'method')).find(Boolean) ?? '';
  return { method: method.toUpperCase(), events: seriesOf(parts), unreadable };
}

function seriesOf(parts: readonly EventPart[]): CalendarSeries[] {
  const series: CalendarSeries[] = [];
  const byUid = new Map<string, CalendarSeries>();
  for (const main of parts.filter((part) => !part.has('recurrence-id'))) {
    const entry = { main, changes: [] };
    series.push(entry);
    if (main.has('rrule')) byUid.set(main.text('uid'), entry);
  }
  for (const change of parts.filter((part) => part.has('recurrence-id'))) {
    const owner = change.text('uid') === '' ? undefined : byUid.get(change.text('uid'));
    if (owner) owner.changes.push(change);
    else series.push({ main: change, changes: [] });
  }
  return series;
}

type Zones = ReadonlyMap<string, TimeZone>;

function zonesOf([, , components]: JsonComponent): Zones {
  const zones = new Map<string, TimeZone>();
  for (const [name, properties, kinds] of components) {
    if (name !== 'vtimezone') continue;
    try {
      const zone = describedZone(kinds.map(([, kind]) => zoneChange(kind)));
      if (zone) zones.set(propertyText(properties, 'tzid'), zone);
    } catch {
      // Its events count as those of an unknown zone, unless the zone is known by its name.
    }
  }
  return zones;
}

function zoneChange(properties: readonly JsonProperty[]): ZoneChange {
  const part = eventPart(['vevent', [...properties], []], new Map());
  const start = part.moment('dtstart');
  if (!start) throw new Error(UNKNOWN_DATE);
  const offset = (name: string) => {
    const [, sign, hours, minutes, seconds = 0] =
      /^([+-])(\d\d):(\d\d)(?::(\d\d))?/.exec(propertyText(properties, name)) ?? [];
    if (!sign) throw new Error(UNKNOWN_DATE);
    return Number(`${sign}1`) * ((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1_000;
  };
  const offsetFrom = offset('tzoffsetfrom');
  const isAfterLast = lastDate(part);
  // Some programs repeat the hour of the change here.
  const { byhour, byminute, bysecond, ...days } = part.rule()?.parts ?? {};
  return {
    isOver: (wall) => isAfterLast({ ...start, wall, instant: wall - offsetFrom }),
    offsetFrom,
    offsetTo: offset('tzoffsetto'),
    start: start.wall,
    rule: readRule(days),
    others: part.moments('rdate').map(({ wall }) => wall),
  };
}

function eventPart([, properties]: JsonComponent, zones: Zones): EventPart {
  const find = (name: string) => properties.find((property) => property[0] === name);
  const moments = ([, parameters, type, ...values]: JsonProperty) =>
    values.map((value) => readMoment(value, type === 'date' || isDay(value), parameters.tzid, zones));
  return {
    has: (name) => find(name) !== undefined,
    text: (name) => propertyText(properties, name),
    moment(name) {
      const property = find(name);
      return property && moments(property)[0];
    },
    moments: (name) => properties.filter((property) => property[0] === name).flatMap(moments),
    rule() {
      const parts = find('rrule')?.[3] as Record<string, unknown> | undefined;
      return parts && { parts, rule: readRule(parts) };
    },
    duration() {
      const text = find('duration')?.[3];
      return typeof text === 'string' ? ICAL.Duration.fromString(text).toSeconds() * 1_000 : undefined;
    },
  };
}

function propertyText(properties: readonly JsonProperty[], name: string): string {
  const value = properties.find((property) => property[0] === name)?.[3];
  return typeof value === 'string' ? value : '';
}

/** A day whose property doesn't say that it is one: the parser leaves the time empty. */
const isDay = (value: unknown) => String(value).endsWith('T::');

function readMoment(value: unknown, allDay: boolean, zoneName: unknown, zones: Zones): Moment {
  const text = allDay ? String(value).slice(0, 10) : String(value);
  const isUtc = text.endsWith('Z');
  const wall = Date.parse(allDay ? text : `${text.replace('Z', '')}Z`);
  const zone = isUtc ? UTC : allDay || typeof zoneName !== 'string' ? localZone : knownZone(zoneName, zones);
  if (Number.isNaN(wall) || !zone) throw new Error(UNKNOWN_DATE);
  return { allDay, wall, instant: zone(wall), zone };
}

const UTC: TimeZone = (wall) => wall;
const knownZone = (name: string, zones: Zones) => namedZone(name) ?? zones.get(name);

export function singleOccurrence(description: EventPart): Occurrence {
  const start = description.moment('dtstart');
  if (!start) throw new Error(UNKNOWN_DATE);
  const duration = description.duration();
  const end = description.moment('dtend') ?? (duration === undefined ? undefined : later(start, duration));
  return { start, end, description };
}

/** What of a series touches the time between the two instants. Single dates may be taken out, moved or changed. */
export function expandSeries(
  { main, changes }: CalendarSeries,
  rule: RecurrenceRule,
  window: { from: number; to: number },
): Occurrence[] {
  const { start, end } = singleOccurrence(main);
  const length = end ? (start.allDay ? end.wall - start.wall : end.instant - start.instant) : 0;
  const isAfterLast = lastDate(main);
  const replaced = changes.map((change) => change.moment('recurrence-id') ?? start);
  const taken = new Set(
    [...main.moments('exdate'), ...replaced].map((one) => nameOf(start.allDay ? wholeDay(one) : one)),
  );
  const touches = ({ start: begin, end: finish }: Occurrence) =>
    begin.instant <= window.to && (begin.instant >= window.from || (finish ?? begin).instant > window.from);

  const occurrences = changes.map(singleOccurrence).filter(touches);
  const first = Math.floor(start.wall / DAY_MS);
  // A day more on either side covers every zone.
  const days = {
    from: Math.floor((window.from - length) / DAY_MS) - 1,
    to: Math.floor(window.to / DAY_MS) + 1,
  };
  for (const day of recurrenceDays(rule, first, days)) {
    const begin = atClock(start, start.wall + (day - first) * DAY_MS);
    if (isAfterLast(begin)) break;
    // A whole day may be taken out of a series of hours, too.
    if (taken.has(nameOf(begin)) || taken.has(nameOf({ ...begin, allDay: true }))) continue;
    const occurrence = { start: begin, end: end && later(begin, length), description: main };
    if (touches(occurrence)) occurrences.push(occurrence);
  }
  return occurrences.sort((one, other) => one.start.instant - other.start.instant);
}

/** Tells which dates come after the last one that the rule allows. It may name a day or a moment. */
function lastDate(main: EventPart): (moment: Moment) => boolean {
  const until = main.rule()?.parts.until;
  if (until === undefined) return () => false;
  const text = String(until);
  const last = readMoment(text, !text.includes('T'), undefined, new Map());
  return ({ allDay, wall, instant }) => {
    if (allDay || last.allDay) return Math.floor(wall / DAY_MS) > Math.floor(last.wall / DAY_MS);
    return text.endsWith('Z') ? instant > last.instant : wall > last.wall;
  };
}

/** Some calendars name a day of an all-day series by its midnight, on the clock of a zone or in UTC. */
export function wholeDay(moment: Moment): Moment {
  if (moment.allDay) return moment;
  const days = moment.wall / DAY_MS;
  const day = moment.zone === UTC ? Math.round(days) : Math.floor(days);
  return atClock({ ...moment, allDay: true, zone: localZone }, day * DAY_MS);
}

const nameOf = ({ allDay, wall, instant }: Moment) =>
  allDay ? `day ${Math.floor(wall / DAY_MS)}` : `moment ${instant}`;
const atClock = ({ allDay, zone }: Moment, wall: number): Moment => ({
  allDay,
  wall,
  instant: zone(wall),
  zone,
});

/** A day ends at midnight, however long it was. */
function later(moment: Moment, time: number): Moment {
  if (moment.allDay) return atClock(moment, moment.wall + time);
  return { ...moment, wall: moment.wall + time, instant: moment.instant + time };
}
