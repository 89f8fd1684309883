/*
 * Sends calendar requests to the sync service and turns its answers into the app's types. Requests
 * pass through one function, which sorts failures into known refusals, uncertain changes and plain
 * unavailability. It also remembers the newest state seen, so that a change naming a former
 * connection can be refused before it is sent and again after the answer. readState returns the
 * raw answer, which the caller converts with asSyncState. Answers to changes are checked for proof
 * of the result, and those without it count as uncertain.
 */
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import type {
  GoogleCalendarCreateOperation,
  GoogleCalendarCreateResult,
  GoogleCalendarEvent,
  GoogleCalendarMonthResult,
  GoogleCalendarState,
  GoogleEventRef,
} from '../../../shared/calendar/google-calendar.ts';
import { isRecord } from '../../../shared/records.ts';
import { isLowerCaseUuid } from '../../../shared/text.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import { createSessionRequests } from '../../sync/service/session-requests.ts';
import { connectionFailure } from '../../sync/service/transport-problem.ts';
import type { SyncSession } from '../../sync/session/sync-session.ts';
import { isDrawable } from '../calendar-events.ts';

const PATH = '/v1/calendar/google/';
const MIB = 1_048_576;
const STATUSES: readonly unknown[] = ['unavailable', 'disconnected', 'connected', 'reauthorize'];
/**
 * Also serves as the list of refusals that ask passes on from the service. A code without an entry
 * here is reported in general terms.
 */
const TEXTS: Readonly<Record<string, string>> = {
  google_calendar_event_conflict: 'Событие изменилось в Google. Откройте свежую версию.',
  google_calendar_connection_changed: 'Подключение к Google Календарю изменилось. Откройте календарь снова.',
  google_calendar_operation_conflict:
    'Этот запрос относится к другому событию. Проверьте состояние перед повтором.',
  google_calendar_edit_forbidden: 'Редактирование Google Календаря недоступно.',
  google_calendar_edit_unavailable:
    'Не удалось открыть событие Google для редактирования. Повторите попытку.',
  google_calendar_edit_uncertain: 'Google не подтвердил результат. Обновите событие перед повтором.',
  google_calendar_invalid_request: 'Проверьте данные события Google Календаря.',
  GOOGLE_SYNC_SESSION_CHANGED: 'Аккаунт Velmora Sync изменился. Откройте календарь снова.',
};

type GoogleCalendarCode =
  | 'google_calendar_connection_changed'
  | 'google_calendar_edit_forbidden'
  | 'google_calendar_edit_uncertain'
  | 'google_calendar_invalid_request'
  | 'GOOGLE_SYNC_SESSION_CHANGED';
export const googleCalendarError = (code: GoogleCalendarCode | (string & {})) =>
  new UserError(TEXTS[code] ?? '', { code });
const UNREACHED = 'Не удалось связаться с общим Google Календарём. Повторите попытку.';
export const unavailable = () => new UserError(UNREACHED);
const uncertain = () => googleCalendarError('google_calendar_edit_uncertain');

type Part = 'state' | 'selection' | 'month' | 'event' | 'create' | 'create-status' | 'delete-status';
/** Requests that may have been carried out even without an answer. */
const CHANGES: readonly Part[] = ['event', 'create', 'create-status', 'delete-status'];
type ServiceRequest = { method: 'GET' | 'POST' | 'DELETE'; body?: object };
/**
 * The user is stored with the state, so that what was seen for one account is never applied to
 * another.
 */
type Observation = {
  number: number;
  userId: string | undefined;
  status: unknown;
  connection: string | undefined;
};

type Dependencies = Pick<ProfileStore, 'load'> & { origin: string; fetchImpl: typeof fetch };

/** The Google Calendar that the sync service connects for all devices. */
export function createSharedGoogleCalendar({ load, origin, fetchImpl }: Dependencies) {
  const { isUsable, requireSame, request } = createSessionRequests({
    load,
    origin,
    fetchImpl,
    ownerChanged: () => googleCalendarError('GOOGLE_SYNC_SESSION_CHANGED'),
  });
  // Numbers requests in the order of sending, since answers may arrive in another order.
  let requests = 0;
  let newest: Observation | undefined;

  /** A change for a former connection could reach another account's calendar, so it is refused. */
  function requireConnection({ userId }: SyncSession, connectionId: string | undefined): void {
    // Without a connection id, or without a state seen for this user, there is nothing to compare
    // and the request may go on.
    if (connectionId === undefined || newest?.userId !== userId) return;
    // An unknown connection isn't treated as a different one. If the last state had no usable id,
    // only the status 'disconnected' leads to a refusal.
    const isOther = newest?.connection !== undefined && newest.connection !== connectionId;
    if (newest?.status === 'disconnected' || isOther) {
      throw googleCalendarError('google_calendar_connection_changed');
    }
  }

  async function ask(
    session: SyncSession,
    part: Part,
    { method, body }: ServiceRequest,
    connectionId?: string,
  ): Promise<unknown> {
    requireConnection(session, connectionId);
    const isChange = CHANGES.includes(part);
    requests += 1;
    const number = requests;
    const reply = await request(session, `${PATH}${part}`, {
      method,
      body,
      timeoutMs: isChange ? 45_000 : part === 'month' ? 75_000 : 12_000,
      maxBytes: part === 'month' ? 10 * MIB : 512_000,
    });
    // Another answer may have revealed a new connection while this request was under way. The
    // check comes before the reply is examined, so it applies to failures too.
    requireConnection(session, connectionId);
    if (!reply.ok) {
      const { status, error, problem } = reply;
      // Status 0 means that no answer came. A change may still have been carried out, so it must
      // not be reported as failed.
      if (status === 0) throw isChange ? uncertain() : connectionFailure(problem, UNREACHED);
      // A service without this route offers no Google Calendar, which isn't an error. Only
      // readState uses GET, so other requests don't get undefined this way.
      if (method === 'GET' && (status === 404 || status === 405)) return undefined;
      if (status === 401) {
        throw new UserError('Сессия общего Google Календаря завершилась. Войдите в Velmora Sync снова.');
      }
      // Only refusals with a known text are passed on, and only for changes. Other failures get a
      // general message below.
      if (isChange && error.startsWith('google_calendar_') && TEXTS[error]) throw googleCalendarError(error);
      // A server error may come after the change was made. So a 503 to a creation is uncertain,
      // while a 400 with an unknown code is just unavailable.
      throw isChange && status >= 500 ? uncertain() : unavailable();
    }
    const { value } = reply;
    // The answer for a month contains the state as a field, while the other reads return the state
    // itself.
    const state = part === 'month' && isRecord(value) ? value.state : value;
    // Ignores late answers to older requests.
    if (!isChange && isServiceState(state) && number > (newest?.number ?? 0)) {
      // If month request 4 is answered after state request 5, it is skipped here, since 4 isn't
      // greater than 5. Its value is still returned to its caller.
      newest = { number, userId: session.userId, status: state.status, connection: eventConnection(state) };
    }
    return value;
  }

  // Optional rights are copied only if they are exactly true, so a missing or odd value counts as
  // not granted.
  function asSyncState(value: unknown, { userId = '' }: SyncSession): GoogleCalendarState {
    if (!isServiceState(value)) throw unavailable();
    const { status, email, calendars, selectedIds } = value;
    const eventConnectionId = eventConnection(value);
    return {
      status,
      calendars,
      selectedIds,
      source: 'sync',
      syncOwner: userId,
      ...(typeof email === 'string' && { email }),
      ...(value.canEdit === true && { canEdit: true }),
      ...(value.canEnableEditing === true && { canEnableEditing: true }),
      ...(value.supportsEventWrites === true && { supportsEventWrites: true }),
      ...(eventConnectionId && { eventConnectionId }),
    };
  }

  return {
    isUsable,
    requireSame,

    /** The service's answer, or undefined if it offers no Google Calendar. */
    readState: (session: SyncSession) => ask(session, 'state', { method: 'GET' }),
    asSyncState,
    async disconnect(session: SyncSession): Promise<GoogleCalendarState> {
      // The answer also passes through ask as an observation. Once it says 'disconnected', later
      // changes that name a connection are refused without a request.
      return asSyncState(await ask(session, 'state', { method: 'DELETE' }), session);
    },
    async select(session: SyncSession, calendarIds: string[]): Promise<GoogleCalendarState> {
      return asSyncState(await ask(session, 'selection', { method: 'POST', body: { calendarIds } }), session);
    },
    async month(session: SyncSession, month: string, refresh: boolean): Promise<GoogleCalendarMonthResult> {
      const answer = await ask(session, 'month', { method: 'POST', body: { month, refresh } });
      const { state, events, stale, updatedAt, error } = isRecord(answer) ? answer : {};
      // Without a list and a clear stale flag the answer can't be shown as a month, so it isn't
      // replaced by an empty one.
      if (!Array.isArray(events) || typeof stale !== 'boolean') throw unavailable();
      // Events that can't be drawn are left out one by one, so a single bad entry doesn't cost the
      // whole month.
      return {
        state: asSyncState(state, session),
        events: events.filter(isReadable),
        stale,
        ...(typeof updatedAt === 'string' && { updatedAt }),
        ...(typeof error === 'string' && { error }),
      };
    },

    async changeEvent(
      session: SyncSession,
      body: GoogleEventRef & { calendarId: string; responseStatus?: string; event?: CalendarEvent },
    ): Promise<GoogleCalendarEvent> {
      const event = await ask(session, 'event', { method: 'POST', body });
      // An answer to an invitation counts only if the returned event shows the same response. For
      // an ordinary edit there is no response to compare.
      const isAnswered =
        body.responseStatus === undefined ||
        (isRecord(event) &&
          isRecord(event.invitation) &&
          event.invitation.responseStatus === body.responseStatus);
      // The service reported success, but this event doesn't prove it. The result is therefore
      // uncertain, not failed.
      if (!isEventOf(event, body.calendarId) || !isAnswered) throw uncertain();
      return event;
    },
    async create(
      session: SyncSession,
      part: 'create' | 'create-status',
      body: GoogleCalendarCreateOperation & { event?: CalendarEvent; invitees?: string[] },
    ): Promise<GoogleCalendarCreateResult> {
      // The id is checked while the arguments are evaluated, so a malformed one throws before
      // anything is sent.
      const answer = await ask(session, part, { method: 'POST', body }, requireUuid(body.connectionId));
      const { status, event } = isRecord(answer) ? answer : {};
      // These results are valid without an event. Only 'created' must bring one, and it has to
      // belong to the requested calendar.
      if (status === 'pending' || status === 'unknown' || status === 'rejected' || status === 'missing') {
        return { status };
      }
      if (status !== 'created' || !isEventOf(event, body.calendarId)) throw uncertain();
      return { status, event };
    },
    // Serves both the deletion and the later question about its result. The caller lists the
    // statuses that it accepts, which also sets the type of the result.
    async remove<Status extends string>(
      session: SyncSession,
      part: 'event' | 'delete-status',
      body: { connectionId: string },
      expected: readonly Status[],
    ): Promise<{ status: Status }> {
      // The path 'event' is shared with changeEvent, and the method tells the service which of the
      // two is meant.
      const method = part === 'event' ? 'DELETE' : 'POST';
      const answer = await ask(session, part, { method, body }, requireUuid(body.connectionId));
      // A status outside the caller's list ends as uncertain, even if the request itself
      // succeeded.
      const status = expected.find((known) => isRecord(answer) && answer.status === known);
      if (status === undefined) throw uncertain();
      return { status };
    },
  };
}

export type SharedGoogleCalendar = ReturnType<typeof createSharedGoogleCalendar>;

type ServiceState = GoogleCalendarState & Record<string, unknown>;

function isServiceState(value: unknown): value is ServiceState {
  return (
    isRecord(value) &&
    STATUSES.includes(value.status) &&
    Array.isArray(value.calendars) &&
    Array.isArray(value.selectedIds)
  );
}

function eventConnection({ supportsEventWrites, eventConnectionId }: ServiceState): string | undefined {
  // An id counts only together with support for event writes. Otherwise the connection is unknown,
  // and requireConnection can't compare it.
  return supportsEventWrites === true && isLowerCaseUuid(eventConnectionId) ? eventConnectionId : undefined;
}

function isEventOf(event: unknown, calendarId: string): event is GoogleCalendarEvent {
  // Requires the calendar that was asked for, so an event from another one can't pass as the
  // result of this change.
  const { source, id, calendarId: own } = isRecord(event) ? event : {};
  return source === 'google' && own === calendarId && typeof id === 'string' && id !== '';
}

function isReadable(value: unknown): value is GoogleCalendarEvent {
  const { id, calendarId, calendarName } = isRecord(value) ? value : {};
  // Being drawable isn't enough: both ids and the calendar's name must be text as well.
  return isDrawable(value) && [id, calendarId, calendarName].every((text) => typeof text === 'string');
}

function requireUuid(connectionId: unknown): string {
  // Uses the service's own code for an invalid request, so callers handle both cases alike.
  if (!isLowerCaseUuid(connectionId)) throw googleCalendarError('google_calendar_invalid_request');
  return connectionId;
}
