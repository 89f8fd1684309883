import type {
  GoogleCalendarEvent,
  GoogleCalendarState,
  GoogleCalendarTarget,
  GoogleEventRef,
  GoogleInvitationAnswer,
} from '../../../shared/calendar/google-calendar.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { offers, requireDesktopBridge } from '../../kit/bridge.ts';
import { createStore } from '../../kit/store.ts';
import { type CalendarEventForm, fromEventForm, toEventForm } from '../event-form.ts';
import { singleRun } from '../single-run.ts';
import { type GoogleCalendar, googleCalendarTarget } from './google-calendar.ts';

type Removal = GoogleEventRef & {
  calendarId: string;
  connectionId: string;
  target?: GoogleCalendarTarget;
};
/** An event as it was opened, and the connection that it was opened through. */
type Opened = { event: GoogleCalendarEvent; target: GoogleCalendarTarget | undefined; connectionId?: string };
export type GoogleDeletePhase = 'confirm' | 'check' | 'present' | 'stale';
type State = {
  opened: Opened | undefined;
  form: CalendarEventForm | undefined;
  removal: { phase: GoogleDeletePhase; input: Removal } | undefined;
  /** The event was changed elsewhere, or it isn't known whether it was changed here: look before you repeat. */
  needsFresh: boolean;
  /** Deletions whose outcome nobody knows yet. */
  unconfirmed: readonly Removal[];
  isBusy: boolean;
  error: string;
  notice: string;
};

type Dependencies = {
  google: GoogleCalendar;
  month: () => string;
  /** Says in the month what has been done. */
  tell: (notice: string) => void;
  /** Shows the month of a changed event, and says so. */
  changed: (start: string, notice: string) => void;
};

/** What the user does with events of Google. No write is repeated before its outcome is known. */
export function createGoogleEvents({ google, month, tell, changed }: Dependencies) {
  const store = createStore<State>({
    ...{ opened: undefined, form: undefined, removal: undefined, needsFresh: false, unconfirmed: [] },
    ...{ isBusy: false, error: '', notice: '' },
  });
  const { get, set } = store;
  const run = singleRun(store);

  async function freshMonth(target: GoogleCalendarTarget | undefined, failure: string) {
    const answer = await requireDesktopBridge().refreshGoogleCalendar({
      month: month(),
      ...(target && { target }),
    });
    if (answer.stale) throw new UserError(answer.error || failure);
    return answer;
  }

  /** Of the same opening: the user may have left it meanwhile. */
  function replaceEvent(before: Opened, event: GoogleCalendarEvent): void {
    if (get().opened === before) set({ opened: { ...before, event } });
  }

  const withoutRemoval = (input: Removal) =>
    get().unconfirmed.filter((other) => !isSameRemoval(other, input));

  async function remove({ phase, input }: NonNullable<State['removal']>): Promise<void> {
    const bridge = requireDesktopBridge();
    const isFirst = phase === 'confirm';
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
      if (isFirst && isStale) {
        set({ removal: { phase: 'stale', input } });
        throw new UserError('Событие или подключение Google изменилось. Откройте свежую версию события.');
      }
      remember();
      throw new UserError('Не удалось подтвердить удаление. Проверьте результат.');
    });
    if (status === 'deleted') {
      set({ unconfirmed: withoutRemoval(input), removal: undefined, opened: undefined });
      tell('Событие удалено из Google Календаря');
      google.refresh();
    } else if (status === 'present') {
      const notice = 'Событие всё ещё есть в Google Календаре. Откройте его свежую версию перед повтором.';
      set({ removal: { phase: 'present', input }, notice });
    } else {
      remember();
      set({ notice: 'Google пока не подтвердил удаление.' });
    }
  }

  async function openFreshForRemoval({ phase, input }: NonNullable<State['removal']>): Promise<void> {
    const { opened } = get();
    if (!opened) return;
    const { events, state } = await freshMonth(input.target, 'Не удалось открыть свежую версию события.');
    const fresh = events.find(
      ({ id, calendarId }) => id === opened.event.id && calendarId === input.calendarId,
    );
    google.refresh();
    if (!fresh || state.eventConnectionId !== input.connectionId) {
      set({ removal: undefined, opened: undefined });
      tell('Событие больше не доступно в этом месяце.');
      return;
    }
    set({ removal: undefined, opened: { ...opened, event: fresh } });
    if (phase === 'present' && fresh.deleteRef && canWriteGoogleEvent(fresh, state)) {
      const again = { ...input, ...fresh.deleteRef };
      set({ unconfirmed: withoutRemoval(input), removal: { phase: 'confirm', input: again } });
    }
  }

  return {
    get,
    subscribe: store.subscribe,
    open(event: GoogleCalendarEvent): void {
      const { state } = google.get();
      const connectionId = eventConnection(state);
      const opened = { event, target: googleCalendarTarget(state), ...(connectionId && { connectionId }) };
      set({ opened, needsFresh: false, error: '', notice: '' });
    },
    /** From the question about its deletion back to the event, else to the month. */
    back(): void {
      const { isBusy, removal } = get();
      if (isBusy) return;
      set({ removal: undefined, form: undefined, needsFresh: false, error: '', notice: '' });
      if (!removal) set({ opened: undefined });
    },

    respond: (responseStatus: GoogleInvitationAnswer) =>
      run(async () => {
        const { opened } = get();
        const { invitation, calendarId } = opened?.event ?? {};
        if (!opened || !invitation || !calendarId || invitation.responseStatus === responseStatus) return;
        const { eventId, etag } = invitation;
        const input = { calendarId, eventId, etag, responseStatus };
        const answered = await requireDesktopBridge()
          .respondToGoogleCalendarEvent({ ...input, ...(opened.target && { target: opened.target }) })
          .catch((error) => {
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
        if (!opened || !form || needsFresh) return;
        const { event, target } = opened;
        const { state } = google.get();
        if (!event.editRef || !state || !canEditGoogleEvent(event, state)) {
          throw new UserError('Сейчас это событие Google Календаря доступно только для чтения.');
        }
        const { title, start, end, allDay, location, description } = fromEventForm(form, event);
        const saved = await requireDesktopBridge()
          .updateGoogleCalendarEvent({
            ...{ calendarId: event.calendarId, ...event.editRef, ...(target && { target }) },
            event: { title, start, end, allDay, location, description },
          })
          .catch((error) => {
            if (needsFreshVersion(error)) set({ needsFresh: true });
            throw error;
          });
        set({ form: undefined, opened: undefined });
        changed(saved.start, 'Событие изменено');
        google.refresh();
      }),
    /** The version of Google takes the place of what was typed. */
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
        if (!fresh || !canEditGoogleEvent(fresh, state)) {
          throw new UserError(
            'В этом месяце событие больше недоступно для редактирования. Правки сохранены в форме.',
          );
        }
        set({ opened: { ...opened, event: fresh }, form: toEventForm(fresh), needsFresh: false });
        google.refresh();
      }),

    askToRemove(): void {
      const { opened, unconfirmed } = get();
      const { deleteRef, calendarId } = opened?.event ?? {};
      if (!opened?.connectionId || !deleteRef || !calendarId) return;
      const { connectionId, target } = opened;
      const input = { ...deleteRef, calendarId, connectionId, ...(target && { target }) };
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
        if (phase === 'present' || phase === 'stale') await openFreshForRemoval(removal);
        else if (input.connectionId === eventConnection(google.get().state)) await remove(removal);
      }),
  };
}

export type GoogleEvents = ReturnType<typeof createGoogleEvents>;

export const isSameRemoval = (one: Removal, other: Omit<Removal, 'etag'>) =>
  one.connectionId === other.connectionId &&
  one.calendarId === other.calendarId &&
  one.eventId === other.eventId;

/** Names the connection through which events can be made and deleted, if there is one. */
export function eventConnection(state: GoogleCalendarState | undefined): string | undefined {
  return state?.status === 'connected' && state.supportsEventWrites ? state.eventConnectionId : undefined;
}

export function canWriteGoogleEvent(
  { calendarId }: GoogleCalendarEvent,
  { status, canEdit, selectedIds, calendars }: GoogleCalendarState,
): boolean {
  const isOpen = status === 'connected' && canEdit === true && selectedIds.includes(calendarId);
  return isOpen && calendars.some((calendar) => calendar.id === calendarId && calendar.canEdit);
}

export const canEditGoogleEvent = (event: GoogleCalendarEvent, state: GoogleCalendarState): boolean =>
  event.editRef !== undefined && canWriteGoogleEvent(event, state) && offers('updateGoogleCalendarEvent');

function needsFreshVersion(error: unknown): boolean {
  const code = errorCode(error)?.toLowerCase();
  return code === 'google_calendar_event_conflict' || code === 'google_calendar_edit_uncertain';
}
