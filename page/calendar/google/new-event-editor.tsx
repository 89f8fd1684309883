/*
 * Draws the form for a new event and sends it down one of two paths: to `creations` when a Google
 * calendar is chosen, otherwise to the calendar screen. Typed values, the chosen calendar and
 * unfinished creations come from the first store, while the second adds the busy flag and error of
 * the user's own calendar. An unfinished creation in the chosen calendar locks the fields, unless
 * its data is being filled in again.
 */
import { type FormEvent, useSyncExternalStore } from 'react';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import type { CalendarScreen } from '../calendar-screen.ts';
import { EventFields } from '../event-fields.tsx';
import { eventConnection } from './event-rights.ts';
import { type GoogleCreations, pendingIn, writableCalendars } from './google-creations.ts';
import { hasInvitees } from './invitees.ts';
import type { PendingCreate } from './pending-creates.ts';
import { PendingButtons } from './pending-creations.tsx';

type Props = { creations: GoogleCreations; screen: CalendarScreen; state: GoogleCalendarState | undefined };

/** The form for a new event in the user's own calendar or a Google calendar with guests. */
export function NewEventEditor({ creations, screen, state }: Props) {
  const view = useSyncExternalStore(creations.subscribe, creations.get);
  const own = useSyncExternalStore(screen.subscribe, screen.get);
  const { editor, pending, refill, notice } = view;
  if (!editor) return null;
  const { form, invitees, chosen } = editor;
  const calendars = writableCalendars(state);
  // The unfinished creation for the chosen calendar, if there is one; it decides between the
  // ordinary form and the waiting one.
  const current = pendingIn(pending, chosen);
  // `refill` holds the id of the operation whose data is typed anew. With a pending operation 'a',
  // a `refill` of 'a' unlocks the fields, while any other value keeps the form waiting.
  const isRefilled = current !== undefined && refill === current.operationId;
  const isWaiting = current !== undefined && !isRefilled;
  // A chosen calendar is gone when the connection differs or the calendar is no longer writable.
  // The user's own calendar, where `chosen` is undefined, is never gone.
  const isGone =
    chosen !== undefined &&
    (chosen.connectionId !== eventConnection(state) || !calendars.some(({ id }) => id === chosen.calendarId));
  // Either store can be at work, so both block the form.
  const isBusy = view.isBusy || own.isBusy;
  // An error from the own calendar is hidden while a Google calendar is chosen, because it belongs
  // to the other way of saving.
  const error = view.error || (chosen ? '' : own.error);

  async function submit(event: FormEvent) {
    event.preventDefault();
    // Repeats the conditions of the buttons, so a submit event that arrives in such a state
    // changes nothing.
    if (isBusy || isWaiting || isGone) return;
    if (chosen) return creations.save();
    await screen.save(form, undefined, creations.close);
  }

  // Both stores are left together; closing one alone would keep the other's state behind.
  function close() {
    if (isBusy) return;
    screen.back();
    creations.close();
  }

  // The calendar list stays locked while an operation is pending, even during a refill, so the
  // repeat goes to the same calendar. A calendar that is gone keeps one option with its id, so the
  // select still has a matching value, and it is filtered from the list to avoid a second one.
  // Calendars with an unfinished creation are disabled, except the chosen one.
  return (
    <Modal title="Новое событие" inPlace onClose={close}>
      <form className="event-form" onSubmit={submit}>
        <EventFields
          form={form}
          disabled={isBusy || isWaiting}
          onChange={(changed) => creations.change({ form: changed })}
        >
          {(calendars.length > 0 || chosen) && (
            <label className="field">
              Календарь
              <select
                value={chosen?.calendarId ?? ''}
                disabled={isBusy || current !== undefined}
                onChange={({ target }) => creations.choose(target.value)}
              >
                <option value="">Календарь Velmora</option>
                {isGone && <option value={chosen.calendarId}>Календарь Google недоступен</option>}
                {calendars
                  .filter(({ id }) => !(isGone && id === chosen.calendarId))
                  .map(({ id, name }) => (
                    <option
                      key={id}
                      value={id}
                      disabled={isTaken(pending, id, state) && id !== chosen?.calendarId}
                    >
                      Google · {name}
                    </option>
                  ))}
              </select>
            </label>
          )}
        </EventFields>
        {chosen && (
          <label className="field">
            Участники
            <textarea
              rows={2}
              maxLength={5200}
              placeholder="Адреса через запятую"
              autoComplete="off"
              spellCheck={false}
              inputMode="email"
              value={invitees}
              disabled={isBusy || isWaiting}
              onChange={({ target }) => creations.change({ invitees: target.value })}
            />
          </label>
        )}
        {chosen && hasInvitees(invitees) && !isWaiting && (
          <p className="note">Google отправит приглашения на указанные адреса.</p>
        )}
        {isGone && <InlineError>Подключение Google изменилось. Выберите доступный календарь.</InlineError>}
        {current && (
          <p className="note" role="status">
            {isBusy ? 'Ожидаем подтверждение Google…' : notice || waitingText(isRefilled)}
          </p>
        )}
        {error && <InlineError>{error}</InlineError>}
        <div className="modal-actions">
          <button type="button" className="button" disabled={isBusy} onClick={close}>
            {current ? 'Назад к календарю' : 'Отмена'}
          </button>
          {isWaiting ? (
            <PendingButtons creations={creations} operation={current} state={state} />
          ) : (
            <button type="submit" className="button primary" disabled={isBusy || isGone}>
              {isBusy ? 'Сохраняем…' : submitText(chosen !== undefined && hasInvitees(invitees), isRefilled)}
            </button>
          )}
        </div>
      </form>
    </Modal>
  );
}

/**
 * Used when the store has no notice of its own.
 */
const waitingText = (isRefilled: boolean) =>
  isRefilled
    ? 'Заполните данные события. Velmora продолжит прежнюю операцию.'
    : 'Проверьте, появилось ли событие в Google Календаре.';

/**
 * Inviting wins over refilling: a repeated creation with guests still reads 'Сохранить и
 * пригласить', so the label announces the invitations.
 */
function submitText(invites: boolean, isRefilled: boolean): string {
  if (invites) return 'Сохранить и пригласить';
  return isRefilled ? 'Повторить создание' : 'Сохранить';
}

/**
 * Pending creations are bound to a connection as well as a calendar. Without a current connection
 * no calendar counts as taken.
 */
function isTaken(
  pending: readonly PendingCreate[],
  calendarId: string,
  state: GoogleCalendarState | undefined,
) {
  const connectionId = eventConnection(state);
  return connectionId !== undefined && pendingIn(pending, { calendarId, connectionId }) !== undefined;
}
