import ICAL from 'ical.js';
import { isRecord } from '../../../shared/records.ts';
import { readable } from '../readable.ts';
import { type Duration, lastDate, type Moment, readMoment, UNKNOWN_DATE, type Zones } from './moment.ts';
import { type CalendarComponent, type JsonProperty, parseComponents } from './parse-components.ts';
import { type DayAllowance, newAllowance, type RecurrenceRule, readRule } from './recurrence.ts';
import { describedZone, type TimeZone, type ZoneChange } from './time-zones.ts';

/** Some files contain several calendars. */
type CalendarFile = { method: string; events: CalendarSeries[] };
export type CalendarSeries = { main: EventPart; changes: EventPart[] };

/** A VEVENT. Dates are parsed on demand, so that an invalid one only affects its own event. */
export type EventPart = {
  has(name: string): boolean;
  /** Empty if the property is missing or not a text. */
  text(name: string): string;
  moment(name: string): Moment | undefined;
  moments(name: string): Moment[];
  /** The dates of the series that are changed or excluded. An unknown zone counts as none. */
  datesOfSeries(name: 'recurrence-id' | 'exdate'): Moment[];
  /** When and as which change of the event it was sent, see `isLater`. */
  version(): string;
  rule(): RecurrenceRule | undefined;
  /** Whether the change also applies to all later dates. */
  changesLaterDates(): boolean;
  /** The duration, if the event has one instead of an end. */
  duration(): Duration | undefined;
};

export function readCalendarFile(text: string): CalendarFile {
  const file = parseComponents(text);
  const allowance = newAllowance();
  const calendars = [file, ...file.components];
  const parts = calendars.flatMap(({ components }) => {
    const zones = zonesOf(components, allowance);
    return components
      .filter(({ name }) => name === 'vevent')
      .map(({ properties }) => eventPart(properties, zones, allowance));
  });
  const method = calendars.map(({ properties }) => propertyText(properties, 'method')).find(Boolean) ?? '';
  return { method: method.toUpperCase(), events: seriesOf(parts) };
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

function zonesOf(components: readonly CalendarComponent[], allowance: DayAllowance): Zones {
  const zones = new Map<string, TimeZone>();
  for (const { name, properties, components: kinds } of components) {
    if (name !== 'vtimezone') continue;
    // If the definition is invalid, the zone may still be known by its name.
    const zone = readable(() =>
      describedZone(
        kinds.map((kind) => zoneChange(kind.properties, allowance)),
        allowance,
      ),
    );
    if (zone) zones.set(propertyText(properties, 'tzid'), zone);
  }
  return zones;
}

function zoneChange(properties: readonly JsonProperty[], allowance: DayAllowance): ZoneChange {
  const part = eventPart(properties, new Map(), allowance);
  const start = part.moment('dtstart');
  if (!start) throw new Error(UNKNOWN_DATE);
  const offset = (name: string) => {
    const [, sign, hours, minutes, seconds = 0] =
      /^([+-])(\d\d):(\d\d)(?::(\d\d))?/.exec(propertyText(properties, name)) ?? [];
    if (!sign) throw new Error(UNKNOWN_DATE);
    return Number(`${sign}1`) * ((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1_000;
  };
  const offsetFrom = offset('tzoffsetfrom');
  // Some programs also list the date of the change itself, which makes no difference.
  const rule = part.rule();
  const isAfterLast = lastDate(rule?.until);
  return {
    isOver: (wall) => isAfterLast({ ...start, wall, instant: wall - offsetFrom }),
    offsetFrom,
    offsetTo: offset('tzoffsetto'),
    start: start.wall,
    rule,
    others: part.moments('rdate').map(({ wall }) => wall),
  };
}

function eventPart(properties: readonly JsonProperty[], zones: Zones, allowance: DayAllowance): EventPart {
  const find = (name: string) => properties.find((property) => property[0] === name);
  const momentsIn = ([, , type, ...values]: JsonProperty, zone: unknown) =>
    values.map((value) => readMoment(value, type === 'date' || isDay(value), zone, zones));
  const moments = (property: JsonProperty) => momentsIn(property, property[1].tzid);
  return {
    has: (name) => find(name) !== undefined,
    text: (name) => propertyText(properties, name),
    moment(name) {
      const property = find(name);
      return property && moments(property)[0];
    },
    moments: (name) => properties.filter((property) => property[0] === name).flatMap(moments),
    datesOfSeries: (name) =>
      properties
        .filter((property) => property[0] === name)
        .flatMap(
          (property) =>
            readable(() => moments(property)) ?? readable(() => momentsIn(property, undefined)) ?? [],
        ),
    version() {
      const sequence = String(find('sequence')?.[3] ?? 0).padStart(10, '0');
      return `${propertyText(properties, 'dtstamp')} ${sequence}${find('recurrence-id') ? ' date' : ''}`;
    },
    rule() {
      const parts = find('rrule')?.[3];
      return isRecord(parts) ? readRule(parts, allowance) : undefined;
    },
    changesLaterDates: () => /^thisandfuture$/i.test(String(find('recurrence-id')?.[1].range)),
    duration() {
      const text = find('duration')?.[3];
      if (typeof text !== 'string') return undefined;
      const { isNegative, weeks, days, hours, minutes, seconds } = ICAL.Duration.fromString(text);
      const sign = isNegative ? -1 : 1;
      return {
        days: sign * (weeks * 7 + days),
        time: sign * ((hours * 60 + minutes) * 60 + seconds) * 1_000,
      };
    },
  };
}

function propertyText(properties: readonly JsonProperty[], name: string): string {
  const value = properties.find((property) => property[0] === name)?.[3];
  return typeof value === 'string' ? value : '';
}

/** A date that isn't marked as one: the parser leaves its time empty. */
const isDay = (value: unknown) => String(value).endsWith('T::');
