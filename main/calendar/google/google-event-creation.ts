import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import type {
  GoogleCalendarCreateOperation,
  GoogleCalendarCreateResult,
} from '../../../shared/calendar/google-calendar.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import type { EventWork } from './event-work.ts';
import { CREATE_FIELDS, eventsOf, providerStatus } from './google-calendar-client.ts';
import { newEventFields } from './google-event-input.ts';
import { invalidEdit } from './google-failures.ts';

/** For this long, a creation may still be running. */
const PENDING_MS = 30_000;
/** With these status codes Google has certainly not created the event. */
const REJECTIONS: readonly unknown[] = [400, 401, 403, 404, 410, 422, 429];

export type GoogleCalendarCreateRecord = {
  /** Whether this call must send the request to Google. */
  claimed: boolean;
  /** Google's id of the event, and a marker stored in it that proves it was created here. */
  id: string;
  marker: string;
  status: 'pending' | 'created' | 'rejected' | 'unknown';
  createdAt: number;
};
type Binding = { sub: string; connectionId: string };
/** Records creations, so that no event is created twice. */
export type GoogleCreateOperations = {
  read(
    input: GoogleCalendarCreateOperation,
    binding: Binding,
  ): Promise<GoogleCalendarCreateRecord | undefined>;
  claim(
    input: GoogleCalendarCreateOperation,
    binding: Binding,
    event: CalendarEvent,
    invitees: string[],
  ): Promise<GoogleCalendarCreateRecord>;
  finish(record: GoogleCalendarCreateRecord, status: 'created' | 'rejected' | 'unknown'): Promise<void>;
};

/** The calendar for the new event and the record of creations. */
export type CreationWork = EventWork & { operations: GoogleCreateOperations };

/** Finds the created event at Google, if it has our marker. */
async function findCreated(
  { operations, read }: CreationWork,
  record: GoogleCalendarCreateRecord,
  event: JsonRecord,
): Promise<GoogleCalendarCreateResult | undefined> {
  const { extendedProperties } = event;
  const own = isRecord(extendedProperties) ? extendedProperties.private : undefined;
  const isOurs = isRecord(own) && own.velmoraCreate === record.marker;
  const created = isOurs && read(event, record.id);
  if (!created) return undefined;
  await operations.finish(record, 'created');
  return { status: 'created', event: created };
}

export async function creationOutcome(
  work: CreationWork,
  record: GoogleCalendarCreateRecord | undefined,
): Promise<GoogleCalendarCreateResult> {
  if (!record) return { status: 'missing' };
  if (record.status === 'rejected') return { status: 'rejected' };
  const parameters = { fields: CREATE_FIELDS, maxAttendees: '1' };
  const found = await work.ask(eventsOf(work.calendar.id, record.id), parameters).catch(() => undefined);
  if (found) return (await findCreated(work, record, found)) ?? { status: 'unknown' };
  const isPending = record.status === 'pending' && Date.now() - record.createdAt < PENDING_MS;
  return { status: isPending ? 'pending' : 'unknown' };
}

/** Creates an event only once, even if it is requested repeatedly. */
export async function createEvent(
  work: CreationWork,
  input: GoogleCalendarCreateOperation,
  event: CalendarEvent,
  invitees: string[],
): Promise<GoogleCalendarCreateResult> {
  const { present, calendar, operations, ask, forgetShown, requireWanted } = work;
  if (invitees.includes(present.email.toLowerCase())) {
    throw invalidEdit('Удалите свой адрес из списка приглашённых.');
  }
  const binding = { sub: present.sub, connectionId: input.connectionId };
  if (!(await operations.read(input, binding))) await forgetShown();
  requireWanted();
  const record = await operations.claim(input, binding, event, invitees);
  if (!record.claimed) return creationOutcome(work, record);
  const sendUpdates = invitees.length > 0 ? 'all' : 'none';
  const body = {
    ...newEventFields(event),
    id: record.id,
    extendedProperties: { private: { velmoraCreate: record.marker } },
    ...(invitees.length > 0 && { attendees: invitees.map((email) => ({ email })) }),
  };
  const parameters = { fields: CREATE_FIELDS, maxAttendees: '1', sendUpdates };
  let status: 'rejected' | 'unknown' = 'unknown';
  try {
    const reply = await ask(eventsOf(calendar.id), parameters, { method: 'POST', body });
    const created = await findCreated(work, record, reply);
    if (created) return created;
  } catch (error) {
    if (REJECTIONS.includes(providerStatus(error))) status = 'rejected';
  }
  await operations.finish(record, status);
  return { status };
}
