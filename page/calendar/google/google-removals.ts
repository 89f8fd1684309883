/*
 * Leads the deletion of an opened event through phases kept in the shared store. `askToRemove`
 * picks the first phase and `continueRemoval` performs the step that belongs to the current one:
 * 'confirm' deletes, 'check' only reads the status, 'present' and 'stale' load the current
 * version. A deletion with an unknown result is remembered in `unconfirmed`, which outlives the
 * dialog, so asking again about the same event resumes with the check.
 */
import type {
  GoogleCalendarEvent,
  GoogleCalendarMonthResult,
  GoogleCalendarTarget,
  GoogleEventRef,
} from '../../../shared/calendar/google-calendar.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import type { Store } from '../../kit/state/store.ts';
import { canWriteGoogleEvent, eventConnection } from './event-rights.ts';
import type { GoogleCalendar } from './google-calendar.ts';

/**
 * What the delete and status requests need, fixed when the question is asked. The etag names the
 * version meant.
 */
type Removal = GoogleEventRef & {
  calendarId: string;
  connectionId: string;
  target?: GoogleCalendarTarget;
};
/** An opened event and its connection. */
export type Opened = {
  event: GoogleCalendarEvent;
  target: GoogleCalendarTarget | undefined;
  connectionId?: string;
};
/**
 * 'present' follows a status check that still found the event; 'stale' follows a delete refused
 * for a conflict or a changed connection.
 */
export type GoogleDeletePhase = 'confirm' | 'check' | 'present' | 'stale';
export type RemovalState = {
  opened: Opened | undefined;
  removal: { phase: GoogleDeletePhase; input: Removal } | undefined;
  /** Deletions whose result is unknown. */
  unconfirmed: readonly Removal[];
  error: string;
  notice: string;
};

type Dependencies = {
  store: Store<RemovalState>;
  run: (action: () => Promise<unknown>) => Promise<void>;
  google: GoogleCalendar;
  freshMonth: (
    target: GoogleCalendarTarget | undefined,
    failure: string,
  ) => Promise<GoogleCalendarMonthResult>;
  /** Shows a notice in the month. */
  tell: (notice: string) => void;
};

/** Deletes the opened Google event. If the answer is lost, the event is looked up instead of being deleted again. */
export function createGoogleRemovals({ store, run, google, freshMonth, tell }: Dependencies) {
  const { get, set } = store;

  // Builds a new list without any entry for the same event, whatever its etag.
  const withoutRemoval = (input: Removal) =>
    get().unconfirmed.filter((other) => !isSameRemoval(other, input));

  async function remove({ phase, input }: NonNullable<RemovalState['removal']>): Promise<void> {
    const bridge = requireDesktopBridge();
    const isFirst = phase === 'confirm';
    // A first attempt replaces an older entry for the event, so the list holds one per event. A
    // repeated check leaves the list as it is.
    const remember = () => {
      const unconfirmed = isFirst ? [...withoutRemoval(input), input] : get().unconfirmed;
      set({ removal: { phase: 'check', input }, unconfirmed });
    };
    const { status } = await (isFirst
      ? bridge.deleteGoogleCalendarEvent(input)
      : bridge.getGoogleCalendarDeleteStatus(input)
    ).catch((error) => {
      const code = errorCode(error)?.toLowerCase();
      const isStale =
        code === 'google_calendar_event_conflict' || code === 'google_calendar_connection_changed';
      // Only a refused delete leads to 'stale', and it is not listed as unconfirmed. Any other
      // error, including one from the status request, leaves the result unknown.
      if (isFirst && isStale) {
        set({ removal: { phase: 'stale', input } });
        throw new UserError('Событие или подключение Google изменилось. Откройте свежую версию события.');
      }
      remember();
      throw new UserError('Не удалось подтвердить удаление. Проверьте результат.');
    });
    if (status === 'deleted') {
      // Clearing `opened` closes the dialogs, which is why the outcome is told in the month.
      set({ unconfirmed: withoutRemoval(input), removal: undefined, opened: undefined });
      tell('Событие удалено из Google Календаря');
      google.refresh();
    } else if (status === 'present') {
      const notice = 'Событие всё ещё есть в Google Календаре. Откройте его свежую версию перед повтором.';
      set({ removal: { phase: 'present', input }, notice });
    } else {
      // Any other status, such as 'unknown', is handled like a lost answer: the next step is
      // another check.
      remember();
      set({ notice: 'Google пока не подтвердил удаление.' });
    }
  }

  async function openFreshForRemoval({ phase, input }: NonNullable<RemovalState['removal']>): Promise<void> {
    const { opened } = get();
    if (!opened) return;
    const { events, state } = await freshMonth(input.target, 'Не удалось открыть свежую версию события.');
    const fresh = events.find(
      ({ id, calendarId }) => id === opened.event.id && calendarId === input.calendarId,
    );
    google.refresh();
    // The event may have left the month, or the answer may belong to another connection; in both
    // cases the dialog closes.
    if (!fresh || state.eventConnectionId !== input.connectionId) {
      set({ removal: undefined, opened: undefined });
      tell('Событие больше не доступно в этом месяце.');
      return;
    }
    // After 'stale' the flow ends here with the current details, and the user has to ask again.
    // After 'present' it goes on to a new question.
    set({ removal: undefined, opened: { ...opened, event: fresh } });
    if (phase === 'present' && fresh.deleteRef && canWriteGoogleEvent(fresh, state)) {
      // The later spread wins: the etag "1" becomes "2", while calendar, connection and target
      // stay. The unconfirmed entry must go in the same step, or the next `askToRemove` would
      // return to 'check'.
      const again = { ...input, ...fresh.deleteRef };
      set({ unconfirmed: withoutRemoval(input), removal: { phase: 'confirm', input: again } });
    }
  }

  return {
    askToRemove(): void {
      const { opened, unconfirmed } = get();
      const { deleteRef, calendarId } = opened?.event ?? {};
      if (!opened?.connectionId || !deleteRef || !calendarId) return;
      const { connectionId, target } = opened;
      const input = { ...deleteRef, calendarId, connectionId, ...(target && { target }) };
      // A remembered removal is reused with its old etag, so the check asks about the deletion
      // that was actually sent.
      const known = unconfirmed.find((other) => isSameRemoval(other, input));
      const removal = known
        ? { phase: 'check' as const, input: known }
        : { phase: 'confirm' as const, input };
      set({ removal, error: '', notice: '' });
    },
    continueRemoval: () =>
      run(async () => {
        const { removal } = get();
        if (!removal) return;
        const { phase, input } = removal;
        // Loading a fresh version compares the connection itself, after the answer. Deleting and
        // checking need the match beforehand, and without it nothing is sent.
        if (phase === 'present' || phase === 'stale') await openFreshForRemoval(removal);
        else if (input.connectionId === eventConnection(google.get().state)) await remove(removal);
      }),
  };
}

/**
 * The etag is ignored on purpose: two versions of one event are the same removal.
 */
export const isSameRemoval = (one: Removal, other: Omit<Removal, 'etag'>) =>
  one.connectionId === other.connectionId &&
  one.calendarId === other.calendarId &&
  one.eventId === other.eventId;
