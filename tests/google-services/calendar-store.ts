import { randomBytes } from 'node:crypto';
import { namedZone } from '../../main/calendar/ics/time-zones.ts';
import { GoogleRefusal } from './refusals.ts';

type Role = 'none' | 'freeBusyReader' | 'reader' | 'writerWithoutPrivateAccess' | 'writer' | 'owner';

/** All-day events have dates, with the day after as end; all others have times with an offset. */
export type GoogleTime = { date?: string; dateTime?: string; timeZone?: string };
type Guest = { email: string; responseStatus?: string; self?: boolean; organizer?: boolean };

export type GoogleEvent = {
  id: string;
  etag: string;
  status: 'confirmed' | 'tentative' | 'cancelled';
  htmlLink: string;
  summary?: string;
  location?: string;
  description?: string;
  start: GoogleTime;
  end: GoogleTime;
  organizer: { email: string; self?: boolean };
  attendees?: Guest[];
  /** Set for a series, which is never listed itself. */
  recurrence?: string[];
  /** Set for one occurrence: the id of its series. */
  recurringEventId?: string;
  locked?: boolean;
  eventType?: string;
  extendedProperties?: { private?: Record<string, string> };
};
export type NewEvent = Partial<Omit<GoogleEvent, 'etag' | 'htmlLink' | 'recurringEventId'>> &
  Pick<GoogleEvent, 'start' | 'end'>;

export type GoogleCalendar = {
  id: string;
  summary: string;
  summaryOverride?: string;
  timeZone: string;
  primary?: true;
  accessRole: Role;
  events: Map<string, GoogleEvent>;
};
type NewCalendar = Partial<Omit<GoogleCalendar, 'events'>> & Pick<GoogleCalendar, 'summary'>;

/** The calendars of one person. Tests read them, and change them as the person's other devices do. */
export function createCalendars(email: string) {
  const calendars = new Map<string, GoogleCalendar>();
  let versions = 3_500_000_000_000_000;
  const nextEtag = () => {
    versions += 2_000;
    return `"${versions}"`;
  };

  const store = {
    email,
    notify({ id, attendees = [], organizer }: GoogleEvent) {
      const guests = [organizer, ...attendees].filter(({ self }) => !self).map(({ email }) => email);
      if (guests.length > 0) store.notified.push({ eventId: id, guests: [...new Set(guests)] });
    },

    /** The main calendar, which everybody has and whose id is the address. */
    get primary() {
      return store.calendar(email);
    },
    list: calendars as ReadonlyMap<string, GoogleCalendar>,
    /** The guests who were notified about a change of an event. */
    notified: [] as { eventId: string; guests: string[] }[],

    addCalendar(calendar: NewCalendar): GoogleCalendar {
      const id = `${randomBytes(16).toString('hex')}@group.calendar.google.com`;
      const own = { id, timeZone: 'Europe/Moscow', accessRole: 'owner' as const };
      const added: GoogleCalendar = { ...own, ...calendar, events: new Map() };
      calendars.set(added.id, added);
      return added;
    },
    /** Ends sharing the calendar with this person. */
    removeCalendar: (id: string) => calendars.delete(id),
    calendar(id = ''): GoogleCalendar {
      const calendar = calendars.get(id);
      if (!calendar) throw new GoogleRefusal(404, 'notFound', 'Not Found');
      return calendar;
    },

    addEvent({ events }: GoogleCalendar, event: NewEvent): GoogleEvent {
      const id = event.id ?? randomBytes(13).toString('hex');
      const known = { status: 'confirmed' as const, organizer: { email }, ...event, id };
      const stored = withSelf({ ...known, etag: nextEtag(), htmlLink: webLink(id, email) }, email);
      events.set(id, stored);
      return stored;
    },
    /** Adds a series. `starts` are the times of the further occurrences, each as long as the first. */
    addSeries(
      calendar: GoogleCalendar,
      event: NewEvent & { recurrence: string[] },
      starts: readonly string[],
    ) {
      const series = store.addEvent(calendar, event);
      const length = momentOf(event.end, calendar) - momentOf(event.start, calendar);
      const { recurrence: _, ...common } = event;
      const occurrences = starts.map((start) => {
        const end = new Date(Date.parse(start) + length).toISOString();
        const id = `${series.id}_${start.replace(/[-:]|\.\d+/g, '')}`;
        const times = { start: { dateTime: start }, end: { dateTime: end } };
        const occurrence = store.addEvent(calendar, { ...common, ...times, id });
        occurrence.recurringEventId = series.id;
        return occurrence;
      });
      return { series, occurrences };
    },
    changeEvent({ events }: GoogleCalendar, id: string, changes: Partial<GoogleEvent>): GoogleEvent {
      const event = events.get(id);
      if (!event) throw new GoogleRefusal(404, 'notFound', 'Not Found');
      const changed = withSelf({ ...event, ...changes, etag: nextEtag() }, email);
      events.set(id, changed);
      return changed;
    },
    /** A deleted event can still be read for a while, as cancelled. */
    deleteEvent: (calendar: GoogleCalendar, id: string) =>
      store.changeEvent(calendar, id, { status: 'cancelled' }),
  };
  store.addCalendar({ id: email, summary: email, primary: true });
  return store;
}
export type GoogleCalendars = ReturnType<typeof createCalendars>;

/** Returns a time in milliseconds. A day begins at midnight in the calendar's time zone. */
export function momentOf({ date, dateTime = '' }: GoogleTime, { timeZone }: GoogleCalendar): number {
  return date ? (namedZone(timeZone)?.(Date.parse(date)) ?? Date.parse(date)) : Date.parse(dateTime);
}

/** Marks the guest who is the person asking, as Google does. */
function withSelf(event: GoogleEvent, email: string): GoogleEvent {
  const mark = <Entry extends { email: string }>({ ...entry }: Entry) =>
    entry.email.toLowerCase() === email.toLowerCase() ? { ...entry, self: true } : entry;
  const { organizer, attendees } = event;
  return { ...event, organizer: mark(organizer), ...(attendees && { attendees: attendees.map(mark) }) };
}

const webLink = (id: string, email: string) =>
  `https://www.google.com/calendar/event?eid=${Buffer.from(`${id} ${email}`).toString('base64url')}`;
