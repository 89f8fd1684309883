import type {
  GoogleCalendarEvent,
  GoogleEventRef,
  GoogleInvitationAnswer,
} from '../../../shared/calendar/google-calendar.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import { type CatalogEntry, isEditRole } from './google-calendar-entry.ts';
import { isResourceId, validOpaque } from './google-values.ts';

/** The right to change events from this computer. Read-only builds have none. */
export type Editing = {
  email: string;
  /** Whether events can also be created and deleted, which requires a record of creations. */
  keepsCreations: boolean;
};
/** Each member exists only if the user has that right. */
export type EventRights = Pick<GoogleCalendarEvent, 'editRef' | 'deleteRef' | 'invitation'>;

export const INVITATION_ANSWERS: readonly GoogleInvitationAnswer[] = ['accepted', 'tentative', 'declined'];

export function eventRights(event: JsonRecord, calendar: CatalogEntry, editing: Editing): EventRights {
  if (!isEditRole(calendar.accessRole)) return {};
  const editRef = eventEditRef(event);
  const deleteRef = editing.keepsCreations && eventDeleteRef(event, calendar, editing.email);
  const invitation = invitationOf(event, editing.email);
  return { ...(editRef && { editRef }), ...(deleteRef && { deleteRef }), ...(invitation && { invitation }) };
}

/** The event's id and version that a change needs. */
export function eventRevisionRef(event: JsonRecord): GoogleEventRef | undefined {
  const { id, etag, status, eventType = 'default' } = event;
  const isPlain = eventType === 'default' && status !== 'cancelled';
  return isPlain && isResourceId(id) && matches(etag, /^"[!#-~]{1,254}"$/)
    ? { eventId: id, etag }
    : undefined;
}

export function eventEditRef(event: JsonRecord): GoogleEventRef | undefined {
  return event.locked ? undefined : eventRevisionRef(event);
}

/** Only the organiser may delete an event with guests. Single events of a series can't be deleted here. */
export function eventDeleteRef(
  event: JsonRecord,
  { accessRole }: CatalogEntry,
  email: string,
): GoogleEventRef | undefined {
  const { organizer, recurrence, recurringEventId } = event;
  const isOwn =
    isRecord(organizer) &&
    organizer.self === true &&
    (accessRole === 'owner' || sameAddress(organizer.email, email));
  const isOfSeries = Boolean(recurringEventId) || (Array.isArray(recurrence) && recurrence.length > 0);
  return isOwn && !isOfSeries ? eventEditRef(event) : undefined;
}

/** The user's own entry among the guests, if somebody else is the organiser. */
export function invitationAttendee(event: JsonRecord, email: string): JsonRecord | undefined {
  const { attendees, organizer } = event;
  if (!validOpaque(email, 320) || !Array.isArray(attendees)) return undefined;
  if (isRecord(organizer) && (organizer.self === true || sameAddress(organizer.email, email)))
    return undefined;
  const guests = attendees.filter(isRecord);
  const [own, ...others] = guests.filter((guest) => guest.self === true || sameAddress(guest.email, email));
  const isClear = own?.self === true && sameAddress(own.email, email) && others.length === 0;
  return isClear && !own.organizer && !own.resource ? own : undefined;
}

function invitationOf(event: JsonRecord, email: string): EventRights['invitation'] {
  const ref = eventRevisionRef(event);
  const guest = invitationAttendee(event, email);
  if (!ref || !guest) return undefined;
  const { responseStatus = 'needsAction' } = guest;
  const answer = (['needsAction', ...INVITATION_ANSWERS] as const).find((known) => known === responseStatus);
  return answer && { ...ref, responseStatus: answer };
}

const sameAddress = (one: unknown, other: string) =>
  typeof one === 'string' && one.toLowerCase() === other.toLowerCase();
