import { hash } from 'node:crypto';
import type { CalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { sameJson } from '../kit/input/json-document.ts';
import type { StoredEvent } from './stored-event.ts';

/** The fields of a part are merged as one, so that a start is never combined with another version's end. */
const PARTS = [['title'], ['start', 'end', 'allDay'], ['location'], ['description']] as const;
/** If the user and the organiser have both changed one of these, the organiser's counts, or the user misses the meeting. */
const OF_ORGANISER: readonly string[] = ['start', 'location'];

type Part = (typeof PARTS)[number];
const valuesOf = (event: CalendarEvent, part: Part) => part.map((name) => event[name]);
const hashOf = (event: CalendarEvent, part: Part) =>
  hash('sha256', JSON.stringify(valuesOf(event, part)), 'base64url').slice(0, 10);

/** Stored with an imported event. Later these hashes tell who has changed a part. */
export const partHashes = (event: CalendarEvent) => PARTS.map((part) => hashOf(event, part)).join(' ');

/** The event with those parts of `other` that `takes` chooses. */
function withParts<Event extends CalendarEvent>(
  event: Event,
  other: CalendarEvent,
  takes: (part: Part, index: number) => boolean,
): Event {
  const taken = PARTS.filter(takes).flatMap((part) => part.map((name) => [name, other[name]] as const));
  return { ...event, ...Object.fromEntries(taken) };
}

const isAlike = (one: CalendarEvent, other: CalendarEvent, part: Part) =>
  sameJson(valuesOf(one, part), valuesOf(other, part));

/** Applies what the user has changed in the event as it was `shown`. */
export function withEdits(stored: CalendarEvent, shown: CalendarEvent, edited: CalendarEvent): CalendarEvent {
  return withParts(stored, edited, (part) => !isAlike(edited, shown, part));
}

/** Whether `withEdits` would replace what another device has changed since the event was `shown`. */
export function hidesOtherEdit(stored: CalendarEvent, shown: CalendarEvent, edited: CalendarEvent): boolean {
  return PARTS.some(
    (part) =>
      !isAlike(edited, shown, part) && !isAlike(stored, shown, part) && !isAlike(stored, edited, part),
  );
}

/** The organiser's later version of an event, with what the user has changed in the former one. */
export function updated<Later extends CalendarEvent>(event: StoredEvent, later: Later): Later {
  const former = event.source?.fields.split(' ') ?? [];
  return withParts(later, event, (part, index) => {
    const isSameThere = hashOf(later, part) === former[index];
    const isChangedHere = hashOf(event, part) !== former[index];
    return isChangedHere && (isSameThere || !OF_ORGANISER.includes(part[0]));
  });
}

/** Whether the user has changed something in the event that `other` doesn't have. */
export function hasEdits(event: StoredEvent, other?: CalendarEvent): boolean {
  const former = event.source?.fields.split(' ') ?? [];
  return PARTS.some((part, index) => {
    const now = hashOf(event, part);
    return now !== former[index] && (other === undefined || now !== hashOf(other, part));
  });
}
