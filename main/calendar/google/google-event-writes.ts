/*
 * Updates, answers, creates and deletes Google Calendar events through the connection of this
 * computer. A change first checks its input and the connection in a queued step, gets a token
 * outside that step, then enters a second step that checks the connection again before it writes.
 * Edits and invitation answers share one path, while creation, deletion and their status queries
 * share another that also compares connection ids. Edits and deletions compare the event's current
 * tag with the caller's and drop the calendar's cached rows before they write, so an uncertain
 * result can't leave outdated events in the cache.
 */
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import type {
  GoogleCalendarCreateOperation,
  GoogleCalendarCreateResult,
  GoogleCalendarEvent,
  GoogleEventRef,
  GoogleInvitationAnswer,
} from '../../../shared/calendar/google-calendar.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { readable } from '../readable.ts';
import type { EventWork, Writable } from './event-work.ts';
import type { GoogleCalendarCache } from './google-calendar-cache.ts';
import {
  changeFields,
  DELETE_FIELDS,
  eventsOf,
  findCalendar,
  providerStatus,
  requestCalendar,
} from './google-calendar-client.ts';
import { isEditRole } from './google-calendar-entry.ts';
import type { GoogleConnection } from './google-connection.ts';
import { shownEvent, toEvent } from './google-event.ts';
import {
  type CreationWork,
  createEvent,
  creationOutcome,
  type GoogleCreateOperations,
} from './google-event-creation.ts';
import {
  checkedAnswer,
  checkedEvent,
  checkedInvitees,
  checkedNewEvent,
  eventPatch,
  invitationPatch,
  isOperationId,
  requireEventRef,
} from './google-event-input.ts';
import { eventDeleteRef, eventEditRef, eventRevisionRef } from './google-event-rights.ts';
import {
  APP_PERMISSION_LOST,
  editForbidden,
  eventConflict,
  incompleteAnswer,
  invalidEdit,
  signInRequired,
  UNCERTAIN,
} from './google-failures.ts';
import { isResourceId } from './google-values.ts';

const DEADLINE_MS = 30_000;
type Dependencies = {
  connection: GoogleConnection;
  cache: GoogleCalendarCache;
  stopRefresh: () => void;
  fetchImpl: typeof fetch;
  /** Missing in a read-only build. */
  createOperations: GoogleCreateOperations | undefined;
};
/** Throws if the caller no longer wants the change. */
type Check = () => void;
/** The version of an event that a change refers to. */
type EventVersion = GoogleEventRef & { calendarId: string };
type EventDeletion = EventVersion & { connectionId: string };

/**
 * Default for callers that never withdraw a change, so that the code below can call the check
 * unconditionally.
 */
const always: Check = () => {};

/**
 * Changes events through this computer's own sign-in. This needs the right to edit and a record of creations, so this
 * build refuses every change. Changes are queued with those of the connection.
 */
export function createGoogleEventWrites(dependencies: Dependencies) {
  const { connection, cache, stopRefresh, fetchImpl, createOperations } = dependencies;
  const { step } = connection;

  // Reads the live connection and refuses unless editing is on and the calendar is selected, known
  // and has an editing role. Since this state can change between two steps, each step calls it
  // again instead of reusing an earlier target.
  function writable(calendarId: string): Writable {
    const present = connection.current();
    const editing = connection.editing();
    const calendar = present?.calendars.find(({ id }) => id === calendarId);
    const isChosen = present?.selectedIds.includes(calendarId);
    if (!present || !editing || !isChosen || !calendar || !isEditRole(calendar.accessRole))
      throw editForbidden();
    return { present, calendar, editing };
  }

  /** The calendar for a change, if the caller's connection still exists. */
  function writableIn({ connectionId, calendarId }: { connectionId: string; calendarId: string }): Writable {
    // Malformed ids are reported as invalid input, before they are compared with the connection.
    if (!isOperationId(connectionId) || !isResourceId(calendarId))
      throw invalidEdit('Проверьте календарь Google.');
    if (!connection.supportsEventWrites()) throw editForbidden();
    // A different id means that the caller saw the event through another connection. This gets its
    // own code, so that callers can tell it from a missing right to edit.
    if (connection.eventConnectionId() !== connectionId) {
      throw connectionChanged('Подключение Google Календаря изменилось.');
    }
    return writable(calendarId);
  }

  // Binds the target, token, signal and check of one change into helpers. The requests share one
  // signal, so together they must finish before a single deadline.
  function workOn(target: Writable, token: string, signal: AbortSignal, check: Check): EventWork {
    const { present, calendar } = target;
    return {
      ...target,
      // The conversion is passed as a function because it throws on an incomplete event. proved
      // runs it only after the id and status have been accepted.
      read: (event, eventId) => proved(event, eventId, () => shown(target, event)),
      ask: (resource, parameters, write) =>
        requestCalendar(fetchImpl, token, { resource, parameters, signal, write }),
      // The refresh is stopped before the rows are removed, because a download that finishes later
      // could store the old events again. Rows of other calendars stay.
      async forgetShown() {
        stopRefresh();
        await cache.keepOnly(present.cacheId, (calendarId) => calendarId !== calendar.id);
      },
      // Meant for the moment after the last wait before a write: the deadline may have passed or
      // the caller may have withdrawn, and nothing has been sent yet.
      requireWanted() {
        signal.throwIfAborted();
        check();
      },
    };
  }

  const shown = ({ present, calendar, editing }: Writable, event: JsonRecord): GoogleCalendarEvent =>
    shownEvent(toEvent(event, present.sub, calendar, editing), calendar);

  /** Applies the result of `patchFor` to the version of the event that the caller knows. */
  async function change(
    input: EventVersion,
    check: Check,
    refOf: typeof eventRevisionRef,
    patchFor: (shown: GoogleCalendarEvent, stored: JsonRecord, email: string) => JsonRecord,
    isDone: (event: GoogleCalendarEvent) => boolean = () => true,
  ): Promise<GoogleCalendarEvent> {
    const { calendarId, eventId, etag } = input;
    // This step fails early and records which connection the work starts with. Its target isn't
    // used for the write.
    const { present: started, editing } = await step(() => writable(calendarId));
    const signal = AbortSignal.timeout(DEADLINE_MS);
    const resource = eventsOf(calendarId, eventId);
    const parameters = { fields: changeFields(editing), maxAttendees: '1' };
    // The read and the token request aren't wrapped in a step here, so the connection may change
    // meanwhile. The next step therefore checks it again.
    const stored = await connection.ask(started, signal)(resource, parameters);
    const token = await connection.tokenFor(started);
    return step(async () => {
      const target = writable(calendarId);
      // The token and the stored event belong to the connection from the start. If cacheId
      // differs, that connection has been replaced and neither may be used.
      if (target.present.cacheId !== started.cacheId) throw editForbidden(APP_PERMISSION_LOST);
      check();
      const ref = refOf(stored);
      // A missing ref ends here too, as undefined never equals the event's id. If the caller knows
      // tag "a" and Google now holds "b", nothing is written.
      if (ref?.eventId !== eventId || ref.etag !== etag) throw eventConflict();
      const before = shown(target, stored);
      const body = patchFor(before, stored, started.email);
      // An empty patch means that nothing differs. The event is returned without a request, so the
      // cache stays and no guest is notified.
      if (Object.keys(body).length === 0) return before;
      const { ask, read, forgetShown, requireWanted } = workOn(target, token, signal, check);
      await forgetShown();
      // Clearing the cache took time, so the deadline and the caller's wish are checked once more.
      requireWanted();
      // The function passed as refOf also tells the two kinds of change apart: edits notify
      // guests, answers to invitations don't.
      const sendUpdates = refOf === eventEditRef ? 'all' : 'none';
      const reply = await ask(
        resource,
        { ...parameters, sendUpdates },
        { method: 'PATCH', body, etag },
      ).catch((error) => {
        // A rejected token becomes a request to sign in. The write isn't repeated with another
        // token.
        throw errorCode(error) === 'GOOGLE_CALENDAR_ACCESS_TOKEN' ? signInRequired() : error;
      });
      const after = read(reply, eventId);
      // Google has already accepted the request, so an unusable answer means an unknown result,
      // not a failed change. For an invitation, the returned event must also show the chosen
      // answer.
      if (!after || !isDone(after)) throw incompleteAnswer(UNCERTAIN);
      return after;
    });
  }

  /** Runs the work as one queued step, so that nothing else changes the calendar meanwhile. */
  async function inConnection<Result>(
    input: { connectionId: string; calendarId: string },
    check: Check,
    work: (target: CreationWork) => Promise<Result>,
  ): Promise<Result> {
    // Runs twice, before the token is fetched and again in the step that does the work, because
    // the connection or the caller's wish may change in between.
    const enter = () => {
      const target = writableIn(input);
      check();
      return target;
    };
    const { present: started } = await step(enter);
    const token = await connection.tokenFor(started).catch((error) => {
      // A cancelled token request gives the caller the same code as a connection found replaced
      // below.
      throw errorCode(error) === 'GOOGLE_CALENDAR_CANCELLED' ? connectionChanged() : error;
    });
    return step(() => {
      const target = enter();
      if (target.present.cacheId !== started.cacheId) throw connectionChanged();
      if (!createOperations) throw editForbidden();
      // The deadline starts inside the step, so waiting for the token or the queue doesn't use it
      // up. In change it starts before the first read and includes both.
      const signal = AbortSignal.timeout(DEADLINE_MS);
      return work({ ...workOn(target, token, signal, check), operations: createOperations });
    });
  }

  /** Reads the calendar again, because the right to delete may have been revoked. */
  async function readForDeletion({ ask, calendar }: EventWork) {
    const entry = await findCalendar(ask, calendar.id);
    if (!entry || !isEditRole(entry.accessRole)) throw editForbidden();
    return entry;
  }
  const readDeleted = ({ ask, calendar }: EventWork, eventId: string) =>
    ask(eventsOf(calendar.id, eventId), { fields: DELETE_FIELDS });

  return {
    async updateEvent(input: EventVersion & { event: CalendarEvent }, check = always) {
      const wanted = checkedEvent(input.event);
      requireEventRef(input, isResourceId(input.calendarId));
      return change(input, check, eventEditRef, (before, stored) => eventPatch(wanted, before, stored));
    },

    async respondToEvent(input: EventVersion & { responseStatus: GoogleInvitationAnswer }, check = always) {
      const answer = checkedAnswer(input.responseStatus);
      requireEventRef(input, isResourceId(input.calendarId));
      return change(
        input,
        check,
        eventRevisionRef,
        (before, stored, email) => invitationPatch(answer, before, stored, email),
        ({ invitation }) => invitation?.responseStatus === answer,
      );
    },

    async createEvent(
      input: GoogleCalendarCreateOperation & { event: CalendarEvent; invitees?: string[] },
      check = always,
    ): Promise<GoogleCalendarCreateResult> {
      requireOperation(input);
      const event = checkedNewEvent(input.event);
      const invitees = checkedInvitees(input.invitees);
      // The bare name refers to the imported function, not to this method.
      return inConnection(input, check, (work) => createEvent(work, input, event, invitees));
    },

    async createStatus(
      input: GoogleCalendarCreateOperation,
      check = always,
    ): Promise<GoogleCalendarCreateResult> {
      requireOperation(input);
      const { connectionId } = input;
      // The record is looked up by account and connection as well as by operation. As this is
      // queued like the creation itself, it can't run in the middle of one.
      return inConnection(input, check, async (work) =>
        creationOutcome(work, await work.operations.read(input, { sub: work.present.sub, connectionId })),
      );
    },

    async deleteEvent(input: EventDeletion, check = always): Promise<{ status: 'deleted' | 'unknown' }> {
      requireEventRef(input);
      const { eventId, etag } = input;
      return inConnection(input, check, async (target) => {
        // The role, the tag and the right to delete are all judged from fresh answers, not from
        // the cached event.
        const entry = await readForDeletion(target);
        const event = await readDeleted(target, eventId);
        const ref = eventRevisionRef(event);
        if (ref?.eventId !== eventId || ref.etag !== etag) throw eventConflict();
        if (!eventDeleteRef(event, entry, target.present.email)) {
          throw editForbidden('Удалить событие может его организатор.');
        }
        await target.forgetShown();
        target.requireWanted();
        const resource = eventsOf(target.calendar.id, eventId);
        try {
          await target.ask(resource, { sendUpdates: 'all' }, { method: 'DELETE', etag });
          return { status: 'deleted' };
        } catch (error) {
          // The event may be gone already, so this is a result and not an error. deleteStatus can
          // settle it later. Other errors, such as a conflict, are thrown.
          if (errorCode(error) === UNCERTAIN) return { status: 'unknown' };
          throw error;
        }
      });
    },

    async deleteStatus(
      input: EventDeletion,
      check = always,
    ): Promise<{ status: 'deleted' | 'present' | 'unknown' }> {
      requireEventRef(input);
      return inConnection(input, check, async (target) => {
        // The calendar must be readable first. Without access to it, a missing event would look
        // deleted, so any failure here gives 'unknown'.
        const entry = await readForDeletion(target).catch(() => undefined);
        if (!entry) return { status: 'unknown' };
        try {
          const { id, status } = await readDeleted(target, input.eventId);
          if (id !== input.eventId) return { status: 'unknown' };
          // Google can still return a deleted event, marked as cancelled.
          return { status: status === 'cancelled' ? 'deleted' : 'present' };
        } catch (error) {
          // The calendar was just readable, so 404 or 410 refers to the event. Any other failure,
          // such as a 503 or one without a status, proves nothing.
          const isGone = [404, 410].includes(Number(providerStatus(error)));
          return { status: isGone ? 'deleted' : 'unknown' };
        }
      });
    },
  };
}

/** An invalid answer proves nothing. */
function proved(
  { id, status }: JsonRecord,
  eventId: string,
  read: () => GoogleCalendarEvent,
): GoogleCalendarEvent | undefined {
  return id === eventId && status !== 'cancelled' ? readable(read) : undefined;
}

function requireOperation({ operationId }: GoogleCalendarCreateOperation): void {
  if (!isOperationId(operationId)) throw invalidEdit('Проверьте операцию создания события.');
}

const connectionChanged = (text = APP_PERMISSION_LOST) =>
  new UserError(text, { code: 'GOOGLE_CALENDAR_CONNECTION_CHANGED' });
