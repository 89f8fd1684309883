/*
 * Drives the form for a new Google event and tracks creations whose outcome is unknown. `save`
 * builds a request, `send` records it as pending before calling the bridge, and both its answer
 * and that of a later `check` end in `settle`, which removes the entry once the event is created
 * or rejected. The operation id links these steps, and a retry reuses it. Only the pending list
 * outlives the page; requests and forms stay in memory, so after a reload a creation can be
 * checked, but its form must be filled in again before it is resent.
 */
import type { CalendarEvent } from '../../../shared/calendar/calendar-event.ts';
import type {
  GoogleCalendarCreateResult,
  GoogleCalendarInfo,
  GoogleCalendarState,
} from '../../../shared/calendar/google-calendar.ts';
import { errorCode, UserError } from '../../../shared/user-error.ts';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { singleAction } from '../../kit/state/single-action.ts';
import { createStore } from '../../kit/state/store.ts';
import { type CalendarEventForm, fromEventForm, newEventForm } from '../event-form.ts';
import { eventConnection } from './event-rights.ts';
import type { GoogleCalendar } from './google-calendar.ts';
import { parseAttendeeEmails } from './invitees.ts';
import { type PendingCreate, pendingCreatesFor, savePendingCreates } from './pending-creates.ts';

/**
 * The destination of an event. Calendar and connection together identify it in `pendingIn`;
 * `target` may be absent, because `targeted` returns an empty object while no account is known.
 */
type Chosen = Pick<PendingCreate, 'calendarId' | 'connectionId' | 'target'>;
type NewEvent = {
  form: CalendarEventForm;
  invitees: string;
  /** Undefined for the user's own calendar. */
  chosen: Chosen | undefined;
};
/**
 * Everything the bridge needs. Without `event` and `invitees` it is exactly the entry that is
 * stored as pending.
 */
type Request = PendingCreate & { event: CalendarEvent; invitees: string[] };
type State = {
  /**
   * Undefined while the form is closed.
   */
  editor: NewEvent | undefined;
  /** The creation whose result is being checked. */
  checked: PendingCreate | undefined;
  /**
   * Change this only through `keepPending`, so that the store and the saved list stay the same.
   */
  pending: readonly PendingCreate[];
  /** The id of a creation that the service doesn't know, so it can be sent again. */
  missing: string | undefined;
  /** The id of a creation whose form must be filled in again, because its content was lost. */
  refill: string | undefined;
  isBusy: boolean;
  error: string;
  notice: string;
};

type Dependencies = {
  google: GoogleCalendar;
  syncOwner: string | undefined;
  month: () => string;
  /** Opens the month of a new event and shows a notice. */
  created: (start: string, notice: string) => void;
  /** Shows in the month why the event was not created. */
  refused: (error: string) => void;
};

/**
 * Creates events in Google calendars. Each creation has an id that is kept until Google has confirmed it, so that a
 * lost answer never leads to a second event.
 */
export function createGoogleCreations({ google, syncOwner, month, created, refused }: Dependencies) {
  const store = createStore<State>({
    editor: undefined,
    checked: undefined,
    missing: undefined,
    refill: undefined,
    pending: pendingCreatesFor(syncOwner),
    isBusy: false,
    error: '',
    notice: '',
  });
  const { get, set } = store;
  const run = singleAction(store);
  // Full requests by operation id, which let `repeat` send identical content. The map is empty
  // after a reload, and then `canRepeat` returns false.
  const sent = new Map<string, Request>();
  // Forms that were closed while their creation was unconfirmed, by operation id. `openPending`
  // and `repeat` restore them.
  const kept = new Map<string, NewEvent>();

  function keepPending(pending: readonly PendingCreate[]): void {
    set({ pending });
    savePendingCreates(syncOwner, pending);
  }
  // Removes every trace of a creation. The list is replaced and not changed in place, so
  // `forgetOtherConnections` can call this while looping over the old list.
  function forget({ operationId }: PendingCreate): void {
    keepPending(get().pending.filter((other) => other.operationId !== operationId));
    sent.delete(operationId);
    kept.delete(operationId);
    set({ missing: undefined, refill: undefined });
  }

  /** The result of a creation can only be checked through the connection that sent it. */
  function forgetOtherConnections(): void {
    const { state, isLoading } = google.get();
    const connection = eventConnection(state);
    // A missing connection isn't enough to drop entries: while loading, or when a new sign-in is
    // needed, they may still be checked later. Only a `disconnected` status settles it. With
    // `connection` undefined, no entry matches in the loop below and all are forgotten.
    if (isLoading || (!connection && state?.status !== 'disconnected')) return;
    for (const operation of get().pending) if (operation.connectionId !== connection) forget(operation);
  }

  // The common end of `send` and `check`. `created` and `rejected` are final and remove the entry;
  // with other answers it stays pending and the user gets a notice.
  function settle(operation: PendingCreate, { status, event }: GoogleCalendarCreateResult): void {
    if (status === 'created') {
      forget(operation);
      set({ checked: undefined, editor: undefined });
      created(event.start, 'Событие добавлено в Google Календарь');
      google.refresh();
    } else if (status === 'rejected') {
      forget(operation);
      const error = 'Google отклонил создание события. Проверьте календарь и адреса участников.';
      // An open form keeps its content and shows the error itself. As the entry is already
      // forgotten, the next `save` draws a new id. Without a form the status view closes below, so
      // the month has to show the error.
      if (get().editor) set({ error });
      else refused(error);
      set({ checked: undefined });
    } else if (status === 'missing') {
      const notice = 'Velmora Sync ещё не зарегистрировал запрос. Можно повторить ту же операцию.';
      // `repeat` compares its operation with this id, so only a creation reported as missing can
      // be sent again.
      set({ missing: operation.operationId, notice });
    } else {
      const isPending = status === 'pending';
      const notice = isPending ? 'Google ещё обрабатывает запрос.' : 'Создание события пока не подтверждено.';
      set({ missing: undefined, notice });
    }
  }

  async function send(request: Request): Promise<void> {
    // Strips the content, so titles and guest addresses don't get into the stored pending list.
    const { event: _, invitees: __, ...operation } = request;
    const { operationId } = operation;
    // Read before the entry is added, because afterwards it would be true for first attempts as
    // well. `afterFailure` needs the difference.
    const wasPending = get().pending.some((other) => other.operationId === operationId);
    // Stored before it is sent, so that it survives a reload of the page.
    if (!wasPending) keepPending([...get().pending, operation]);
    // Set before the call, so that the request is still at hand for a repeat if the answer is
    // lost.
    sent.set(operationId, request);
    set({ missing: undefined, refill: undefined });
    // The catch covers the bridge call alone, so an error thrown in `settle` isn't reported as a
    // failed request.
    const answer = await requireDesktopBridge()
      .createGoogleCalendarEvent(request)
      .catch((error) => {
        throw afterFailure(operation, wasPending, errorCode(error)?.toLowerCase());
      });
    settle(operation, answer);
  }

  // Decides what a failure proves. An invalid first attempt created nothing, so its entry goes and
  // the next save gets a new id. On a repeat, an earlier attempt may still have succeeded, so the
  // id stays and only the content is dropped, with `refill` asking for a new form. Any unknown
  // code leaves the entry pending, to be checked.
  function afterFailure(operation: PendingCreate, wasPending: boolean, code: string | undefined): Error {
    if (code === 'google_calendar_invalid_request') {
      if (wasPending) {
        sent.delete(operation.operationId);
        set({ refill: operation.operationId });
      } else forget(operation);
      return new UserError('Проверьте поля события и адреса участников.');
    }
    if (code === 'google_calendar_connection_changed') {
      // The same distinction as above: only a first attempt is certain to have created nothing.
      if (!wasPending) forget(operation);
      return new UserError('Подключение Google изменилось. Обновите календарь и выберите его заново.');
    }
    return new UserError('Google пока не подтвердил создание события. Проверьте результат.');
  }

  return {
    get,
    subscribe: store.subscribe,
    // Returns the function that ends the subscription. Entries are compared when the Google store
    // changes, not at the moment of this call.
    follow: () => google.subscribe(forgetOtherConnections),

    openNew: () =>
      set({
        editor: { form: newEventForm(month()), invitees: '', chosen: undefined },
        error: '',
        notice: '',
      }),
    change: (part: Partial<NewEvent>) => {
      const { editor } = get();
      if (editor) set({ editor: { ...editor, ...part } });
    },
    choose(calendarId: string): void {
      const { editor } = get();
      const connectionId = eventConnection(google.get().state);
      if (!editor) return;
      // An empty id stands for the user's own calendar, and without a connection the choice falls
      // back to it as well. The connection is fixed at this moment, so `save` sends the one that
      // the user chose under.
      const chosen =
        calendarId && connectionId ? { calendarId, connectionId, ...google.targeted() } : undefined;
      set({ editor: { ...editor, chosen }, error: '' });
    },
    /** The form of an unconfirmed creation is kept. */
    close(): void {
      const { isBusy, editor, pending } = get();
      if (isBusy) return;
      // A form is kept only if its calendar and connection have a pending entry; otherwise closing
      // discards it.
      const current = editor && pendingIn(pending, editor.chosen);
      if (editor && current) kept.set(current.operationId, editor);
      set({ editor: undefined, checked: undefined, refill: undefined, error: '', notice: '' });
    },

    save: () =>
      run(async () => {
        const { editor, pending } = get();
        const { chosen, form, invitees } = editor ?? {};
        if (!chosen || !form) return;
        const { title, start, end, allDay, location, description } = fromEventForm(form);
        // Throws on bad addresses before anything is sent, so a typing error leaves no pending
        // entry.
        const addresses = parseAttendeeEmails(invitees ?? '', google.get().state?.email);
        // A pending entry for the same calendar and connection lends its id. After a lost answer,
        // pressing save again therefore repeats the first creation and adds no second one.
        const operationId = pendingIn(pending, chosen)?.operationId ?? crypto.randomUUID();
        const event = { title, start, end, allDay, location, description };
        await send({ ...chosen, operationId, event, invitees: addresses });
      }),

    /** Opens the form of an unconfirmed creation, or only its status if the form was lost. */
    openPending(operation: PendingCreate): void {
      const editor = kept.get(operation.operationId);
      set({ ...(editor ? { editor } : { checked: operation }), error: '', notice: '' });
    },
    check: (operation: PendingCreate) =>
      run(async () => {
        // Withdraws the permission to repeat until the new answer has arrived.
        set({ missing: undefined });
        const { connectionId, calendarId, operationId } = operation;
        const answer = await requireDesktopBridge()
          .getGoogleCalendarCreateStatus({ connectionId, calendarId, operationId, ...google.targeted() })
          .catch(() => {
            throw new UserError('Не удалось проверить результат. Повторите проверку позже.');
          });
        settle(operation, answer);
      }),
    canRepeat: ({ operationId }: PendingCreate) => sent.has(operationId),
    /** Sends the same creation again, with the same event or a newly filled form. */
    repeat(operation: PendingCreate): void {
      const { operationId, calendarId, connectionId } = operation;
      const { isBusy, missing, editor } = get();
      // The id must match the last creation found missing. `send` clears `missing`, so another
      // repeat needs another check.
      if (isBusy || missing !== operationId) return;
      const request = sent.get(operationId);
      if (request) {
        void run(() => send(request));
        return;
      }
      // The content is lost, so the form is opened for the old destination. Keeping `calendarId`
      // and `connectionId` lets `save` find the pending entry and reuse its id. An open form is
      // preferred, then a kept one, then an empty one.
      const chosen = { calendarId, connectionId, ...google.targeted() };
      const known = editor ?? kept.get(operationId) ?? { form: newEventForm(month()), invitees: '' };
      set({
        editor: { ...known, chosen },
        checked: undefined,
        refill: operationId,
        error: '',
        notice: '',
      });
    },
  };
}

export type GoogleCreations = ReturnType<typeof createGoogleCreations>;

/**
 * With `chosen` undefined no calendar id matches, so the result is undefined and
 * `chosen.connectionId` is not read.
 */
export const pendingIn = (pending: readonly PendingCreate[], chosen: Chosen | undefined) =>
  pending.find(
    ({ calendarId, connectionId }) =>
      calendarId === chosen?.calendarId && connectionId === chosen.connectionId,
  );

/**
 * A calendar must pass three tests: the account may edit, the calendar itself is editable, and it
 * is selected. An editable calendar missing from `selectedIds` is left out.
 */
export function writableCalendars(state: GoogleCalendarState | undefined): GoogleCalendarInfo[] {
  const mayCreate = eventConnection(state) !== undefined && state?.canEdit === true;
  if (!state || !mayCreate) return [];
  return state.calendars.filter(({ id, canEdit }) => canEdit && state.selectedIds.includes(id));
}
