/*
 * Keeps the state of one opened Google event and carries out the changes to it: answering an
 * invitation, editing, and deleting through the removals spread into the same object. A request
 * reads the store, calls the desktop bridge with the target remembered at opening, writes the
 * outcome back and refreshes the calendar. A conflict or an uncertain result sets `needsFresh`;
 * `save` then does nothing until a current version is loaded or the event is opened or edited
 * anew.
 */
import type {
  GoogleCalendarEvent,
  GoogleCalendarTarget,
  GoogleInvitationAnswer,
} from '../../../shared/calendar/google-calendar.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { singleAction } from '../../kit/state/single-action.ts';
import { createStore } from '../../kit/state/store.ts';
import { type CalendarEventForm, fromEventForm, toEventForm } from '../event-form.ts';
import { canEditGoogleEvent, eventConnection } from './event-rights.ts';
import { type GoogleCalendar, googleCalendarTarget } from './google-calendar.ts';
import { createGoogleRemovals, type Opened, type RemovalState } from './google-removals.ts';

/**
 * The removal fields live in the same store, so a deletion can close the event and `back` can drop
 * the question.
 */
type State = RemovalState & {
  form: CalendarEventForm | undefined;
  /** Set after a conflict or an unknown result: the event must be reloaded before another change. */
  needsFresh: boolean;
  isBusy: boolean;
};

type Dependencies = {
  google: GoogleCalendar;
  /**
   * A function rather than a value, so each request uses the month shown at that moment.
   */
  month: () => string;
  /** Shows a notice in the month. */
  tell: (notice: string) => void;
  /** Opens the month of a changed event and shows a notice. */
  changed: (start: string, notice: string) => void;
};

/** Shows and changes Google events. No change is repeated before its result is known. */
export function createGoogleEvents({ google, month, tell, changed }: Dependencies) {
  const store = createStore<State>({
    opened: undefined,
    form: undefined,
    removal: undefined,
    needsFresh: false,
    unconfirmed: [],
    isBusy: false,
    error: '',
    notice: '',
  });
  const { get, set } = store;
  // The removals receive this same `run`, so deletions and edits start through one runner.
  const run = singleAction(store);

  // Loads the current month from the service for callers that must not act on old data. `target`
  // is left out of the request when there is none.
  async function freshMonth(target: GoogleCalendarTarget | undefined, failure: string) {
    const answer = await requireDesktopBridge().refreshGoogleCalendar({
      month: month(),
      ...(target && { target }),
    });
    // A stale answer counts as a failure, since it may hold the very version that was refused. Its
    // own error text wins; `failure` is used when that text is empty.
    if (answer.stale) throw new UserError(answer.error || failure);
    return answer;
  }

  /** Ignored if the user has left the event meanwhile. */
  function replaceEvent(before: Opened, event: GoogleCalendarEvent): void {
    // Compares identity, not ids. `open` always stores a new object, so a late answer is dropped
    // even if the user has left and reopened the same event.
    if (get().opened === before) set({ opened: { ...before, event } });
  }

  return {
    ...createGoogleRemovals({ store, run, google, freshMonth, tell }),
    get,
    subscribe: store.subscribe,
    // The target and connection are captured here and used for later requests, so a change goes to
    // the calendar the event came from even if the state has moved on. Without a connection id the
    // key is omitted, and `askToRemove` then does nothing.
    open(event: GoogleCalendarEvent): void {
      const { state } = google.get();
      const connectionId = eventConnection(state);
      const opened = { event, target: googleCalendarTarget(state), ...(connectionId && { connectionId }) };
      set({ opened, needsFresh: false, error: '', notice: '' });
    },
    /** Returns from the question to the event, or from the event to the month. */
    back(): void {
      const { isBusy, removal } = get();
      if (isBusy) return;
      set({ removal: undefined, form: undefined, needsFresh: false, error: '', notice: '' });
      // `removal` was read before the reset above. With a question open the event stays; otherwise
      // it closes too, together with its form.
      if (!removal) set({ opened: undefined });
    },

    respond: (responseStatus: GoogleInvitationAnswer) =>
      run(async () => {
        const { opened } = get();
        const { invitation, calendarId } = opened?.event ?? {};
        // Choosing the answer already stored sends nothing.
        if (!opened || !invitation || !calendarId || invitation.responseStatus === responseStatus) return;
        const { eventId, etag } = invitation;
        const input = { calendarId, eventId, etag, responseStatus };
        const answered = await requireDesktopBridge()
          .respondToGoogleCalendarEvent({ ...input, ...(opened.target && { target: opened.target }) })
          .catch((error) => {
            // Other errors pass through unchanged; only a conflict or an uncertain result asks for
            // a reload.
            if (!needsFreshVersion(error)) throw error;
            set({ needsFresh: true });
            throw new UserError('Не удалось подтвердить ответ. Обновите событие перед повтором.');
          });
        replaceEvent(opened, answered);
        set({ notice: 'Ответ сохранён' });
        google.refresh();
      }),
    reload: () =>
      run(async () => {
        const { opened } = get();
        if (!opened) return;
        const { events } = await freshMonth(opened.target, 'Не удалось получить свежую версию события.');
        // The search covers only the loaded month, so an event moved to another month ends in the
        // error below.
        const fresh = events.find(({ id }) => id === opened.event.id);
        if (!fresh) throw new UserError('Событие больше не доступно в этом календаре.');
        replaceEvent(opened, fresh);
        set({ needsFresh: false });
        google.refresh();
      }),

    edit(): void {
      const { opened } = get();
      if (opened) set({ form: toEventForm(opened.event), needsFresh: false, error: '', notice: '' });
    },
    type: (form: CalendarEventForm) => set({ form }),
    save: () =>
      run(async () => {
        const { opened, form, needsFresh } = get();
        // After a conflict the etag held in `opened` is outdated, so saving again waits for a
        // fresh version.
        if (!opened || !form || needsFresh) return;
        const { event, target } = opened;
        const { state } = google.get();
        // Rights are checked against the calendar state of this moment, not the one at opening.
        if (!event.editRef || !state || !canEditGoogleEvent(event, state)) {
          throw new UserError('Сейчас это событие Google Календаря доступно только для чтения.');
        }
        const { title, start, end, allDay, location, description } = fromEventForm(form, event);
        // `editRef` adds the event id and the etag of the version the form was filled from.
        const saved = await requireDesktopBridge()
          .updateGoogleCalendarEvent({
            calendarId: event.calendarId,
            ...event.editRef,
            ...(target && { target }),
            event: { title, start, end, allDay, location, description },
          })
          .catch((error) => {
            // The form is left alone, so the typed values survive a failed save.
            if (needsFreshVersion(error)) set({ needsFresh: true });
            throw error;
          });
        // The saved event enters the month first, then the dialog closes and `changed` moves to
        // the month of the new start, for example from March to April. The refresh comes last and
        // is not awaited.
        google.showChanged(saved);
        set({ form: undefined, opened: undefined });
        changed(saved.start, 'Событие изменено');
        google.refresh();
      }),
    /** Replaces the typed values by Google's version. */
    openFresh: () =>
      run(async () => {
        const { opened } = get();
        if (!opened) return;
        const { event, target } = opened;
        const failure = 'Не удалось получить свежую версию события. Попробуйте ещё раз.';
        const { events, state } = await freshMonth(target, failure);
        const fresh = events.find(
          ({ calendarId, editRef }) =>
            calendarId === event.calendarId && editRef?.eventId === event.editRef?.eventId,
        );
        // Uses the state that came with the fresh answer. Throwing here leaves the old event and
        // the typed values in place.
        if (!fresh || !canEditGoogleEvent(fresh, state)) {
          throw new UserError(
            'В этом месяце событие больше недоступно для редактирования. Правки сохранены в форме.',
          );
        }
        // Event and form change in one step, so the etag sent by the next save belongs to the
        // values shown.
        set({ opened: { ...opened, event: fresh }, form: toEventForm(fresh), needsFresh: false });
        google.refresh();
      }),
  };
}

export type GoogleEvents = ReturnType<typeof createGoogleEvents>;

function needsFreshVersion(error: unknown): boolean {
  // Codes are compared in lower case. An error without a code gives undefined and does not ask for
  // a fresh version.
  const code = errorCode(error)?.toLowerCase();
  return code === 'google_calendar_event_conflict' || code === 'google_calendar_edit_uncertain';
}
