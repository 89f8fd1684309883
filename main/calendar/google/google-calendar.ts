/*
 * Decides for each operation whether the local sign-in or the sync service handles it. A target
 * given by the caller is followed, but one on the service must name the user of the current
 * session. Without a target, most operations ask the service for its state and use the local
 * calendar if none is connected there. `served` remembers whose calendar came from the service, so
 * that an outage isn't answered with a different calendar. Changes of events need an explicit
 * target on the service.
 */
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import type { GoogleCalendarState, GoogleCalendarTarget } from '../../../shared/calendar/google-calendar.ts';
import { isRecord } from '../../../shared/records.ts';
import { errorCode } from '../../../shared/user-error.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import type { OpenAddress } from '../../shell/desktop-shell.ts';
import { validateSyncOrigin } from '../../sync/service/sync-origin.ts';
import type { SyncSession } from '../../sync/session/sync-session.ts';
import type { GoogleCalendarSync } from './google-calendar-sync.ts';
import type { LocalGoogleState } from './google-connection.ts';
import { googleCalendarError, type SharedGoogleCalendar, unavailable } from './shared-google-calendar.ts';

type Dependencies = Pick<ProfileStore, 'load'> & {
  local: GoogleCalendarSync;
  shared: SharedGoogleCalendar;
  openExternal: OpenAddress;
};
/** `offer` is the session that could connect the calendar for all devices. */
type Local = { source: 'local'; offer?: SyncSession };
type Shared = { source: 'sync'; session: SyncSession };

/** Google Calendar, connected on this computer or through the sync service. */
export function createDesktopGoogleCalendar({ load, local, shared, openExternal }: Dependencies) {
  /** The last user whose calendar came from the service. While it is unreachable, this user sees no other calendar. */
  let served: string | undefined;

  async function activeSession(): Promise<SyncSession | undefined> {
    const { sync } = await load();
    return sync?.userId && shared.isUsable(sync) ? sync : undefined;
  }

  async function sessionOf(target: unknown): Promise<SyncSession> {
    const session = await activeSession();
    // Without a session, a target lacking `syncOwner` would match here, as both sides are
    // undefined. The check of `session` on the next line covers that case.
    const isOwn = isRecord(target) && target.source === 'sync' && target.syncOwner === session?.userId;
    if (!session || !isOwn) throw googleCalendarError('GOOGLE_SYNC_SESSION_CHANGED');
    return session;
  }

  async function locate(target: GoogleCalendarTarget | undefined): Promise<Local | Shared> {
    // An explicit local target doesn't contact the service, so its answers carry no offer to
    // connect there.
    if (target?.source === 'local') return { source: 'local' };
    return target ? { source: 'sync', session: await sessionOf(target) } : choose();
  }

  /** Prefers the sync service if the calendar is connected there. */
  async function choose(): Promise<Local | (Shared & { state: GoogleCalendarState })> {
    const session = await activeSession();
    if (!session) return { source: 'local' };
    // A failed read becomes undefined and leads to the local calendar, but only if the session is
    // unchanged and this user hasn't been served by the service before.
    const answer = await shared.readState(session).catch((error) => {
      const hasOther = errorCode(error) === 'GOOGLE_SYNC_SESSION_CHANGED' || served === session.userId;
      if (hasOther) throw error;
    });
    if (answer === undefined) return { source: 'local' };
    // Outside the catch above on purpose: an answer that can't be understood rejects the call and
    // doesn't lead to the local calendar.
    const state = shared.asSyncState(answer, session);
    // A connection that needs a new sign-in still belongs to the service, so the local calendar
    // doesn't take its place.
    if (state.status === 'connected' || state.status === 'reauthorize') {
      served = session.userId;
      return { source: 'sync', session, state };
    }
    // The service itself has answered that the calendar is no longer there, so a later outage may
    // fall back to the local one.
    if (served === session.userId) served = undefined;
    return { source: 'local', ...(state.status === 'disconnected' && { offer: session }) };
  }

  async function asLocalState(state: LocalGoogleState, offer?: SyncSession): Promise<GoogleCalendarState> {
    if (!offer) return { ...state, source: 'local' };
    // The local work may have taken a while, so the session is checked again before its user
    // appears in the answer.
    await shared.requireSame(offer);
    // `activeSession` returns only sessions with a user id, so the default merely satisfies the
    // type.
    const { userId = '' } = offer;
    return { ...state, source: 'local', canConnectViaSync: true, syncOwner: userId };
  }

  async function monthOf(
    { month, target }: { month: string; target?: GoogleCalendarTarget },
    refresh: boolean,
  ) {
    const place = await locate(target);
    if (place.source === 'sync') return shared.month(place.session, month, refresh);
    const answer = await (refresh ? local.refreshMonth(month) : local.getMonth(month));
    return { ...answer, state: await asLocalState(answer.state, place.offer) };
  }

  /** Events can be changed only through the service; this computer's own sign-in is read-only. */
  async function writingSession({ target }: { target?: GoogleCalendarTarget }): Promise<SyncSession> {
    // A missing target is refused too. A change is never directed by `choose`, whose answer can
    // differ from what the user was looking at.
    if (target?.source !== 'sync') throw googleCalendarError('google_calendar_edit_forbidden');
    return sessionOf(target);
  }

  async function openOnService(target: GoogleCalendarTarget): Promise<GoogleCalendarState> {
    const session = await sessionOf(target);
    const answer = await shared.readState(session);
    const state = shared.asSyncState(answer, session);
    const origin = isRecord(answer) ? answer.webOrigin : undefined;
    // The address comes from the service and is about to be opened in the browser, so it must pass
    // `validateSyncOrigin` unchanged.
    if (typeof origin !== 'string' || validateSyncOrigin(origin) !== origin) throw unavailable();
    await shared.requireSame(session);
    await openExternal(`${origin}/#google-calendar`);
    // This is the state from before the page was opened. What the user does there shows up in a
    // later read.
    return state;
  }

  return {
    async getGoogleCalendarState() {
      const place = await choose();
      // `choose` has already read the service's state, so it isn't requested twice.
      return place.source === 'sync' ? place.state : asLocalState(await local.getState(), place.offer);
    },
    importGoogleCalendarClient: async () => asLocalState(await local.importClient()),
    async connectGoogleCalendar(target) {
      // `connect` is called without `edit`, so this sign-in doesn't request the right to change
      // events.
      return target?.source === 'sync' ? openOnService(target) : asLocalState(await local.connect());
    },
    openGoogleCalendarInBrowser: ({ syncOwner }) => openOnService({ source: 'sync', syncOwner }),
    cancelGoogleCalendarConnection: local.cancel,
    async disconnectGoogleCalendar(target) {
      const place = await locate(target);
      if (place.source === 'local') return asLocalState(await local.disconnect());
      const state = await shared.disconnect(place.session);
      // Forgotten only after the service has confirmed. If the request fails, the user stays tied
      // to the service's calendar.
      if (served === place.session.userId) served = undefined;
      return state;
    },
    async setGoogleCalendarSelection({ calendarIds, target }) {
      const place = await locate(target);
      return place.source === 'sync'
        ? shared.select(place.session, calendarIds)
        : asLocalState(await local.select(calendarIds));
    },
    getGoogleCalendarMonth: (input) => monthOf(input, false),
    refreshGoogleCalendar: (input) => monthOf(input, true),

    async updateGoogleCalendarEvent(input) {
      // The fields are picked one by one here and in the methods below, so that `target` and
      // anything else in the input isn't sent along.
      const { calendarId, eventId, etag, event } = input;
      return shared.changeEvent(await writingSession(input), { calendarId, eventId, etag, event });
    },
    async respondToGoogleCalendarEvent(input) {
      const { calendarId, eventId, etag, responseStatus } = input;
      return shared.changeEvent(await writingSession(input), { calendarId, eventId, etag, responseStatus });
    },
    async createGoogleCalendarEvent(input) {
      const { connectionId, calendarId, operationId, event, invitees } = input;
      // Taking fields from null would throw a TypeError, so the shape is checked first and
      // reported as an invalid request.
      if (!isRecord(event)) throw googleCalendarError('google_calendar_invalid_request');
      const { title, start, end, allDay, location, description } = event;
      return shared.create(await writingSession(input), 'create', {
        connectionId,
        calendarId,
        operationId,
        event: { title, start, end, allDay, location, description },
        ...(invitees && { invitees }),
      });
    },
    async getGoogleCalendarCreateStatus(input) {
      const { connectionId, calendarId, operationId } = input;
      const session = await writingSession(input);
      return shared.create(session, 'create-status', { connectionId, calendarId, operationId });
    },
    async deleteGoogleCalendarEvent(input) {
      const { connectionId, calendarId, eventId, etag } = input;
      const body = { connectionId, calendarId, eventId, etag };
      return shared.remove(await writingSession(input), 'event', body, ['deleted', 'unknown']);
    },
    async getGoogleCalendarDeleteStatus(input) {
      const { connectionId, calendarId, eventId, etag } = input;
      const body = { connectionId, calendarId, eventId, etag };
      // Asking about a deletion can also find the event still present, an answer that the deletion
      // itself doesn't list.
      const expected = ['deleted', 'present', 'unknown'] as const;
      return shared.remove(await writingSession(input), 'delete-status', body, expected);
    },
  } satisfies Partial<OperationTable>;
}
