/*
 * Shows Google events that were sent but never confirmed, and lets the user ask again what became
 * of them. The store in `creations` holds all the state: `pending` feeds the status lines, and
 * `checked` is the one operation whose dialog is open. Pressing a line calls openPending, the
 * dialog appears once `checked` is set, and its buttons call check or repeat on the same store.
 * While an action runs, `isBusy` disables the buttons.
 */
import { useSyncExternalStore } from 'react';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { Modal } from '../../kit/overlays/modal.tsx';
import { eventConnection } from './event-rights.ts';
import { type GoogleCreations, writableCalendars } from './google-creations.ts';
import { OutcomeNotes } from './outcome-notes.tsx';
import type { PendingCreate } from './pending-creates.ts';

type Props = { creations: GoogleCreations; state: GoogleCalendarState | undefined };
type PendingProps = Props & { operation: PendingCreate };

/** The buttons for an unconfirmed creation. */
export function PendingButtons({ creations, operation, state }: PendingProps) {
  // Reads the store without subscribing, so a parent that does subscribe, as PendingCreations
  // does, has to render this again after a change.
  const { isBusy, missing } = creations.get();
  // An operation can be checked only through the connection that it was created with. If another
  // account is connected now, the check button stays visible but disabled.
  const isReachable = operation.connectionId === eventConnection(state);
  // Repeating needs more than checking: the calendar must still be among the writable ones of the
  // same connection. The repeat button also waits until `missing` names this very operation, so a
  // result for another event doesn't offer it here.
  const isWritable = isReachable && writableCalendars(state).some(({ id }) => id === operation.calendarId);
  return (
    <>
      {missing === operation.operationId && isWritable && (
        <button
          type="button"
          className="button"
          disabled={isBusy}
          onClick={() => creations.repeat(operation)}
        >
          {creations.canRepeat(operation) ? 'Повторить создание' : 'Заполнить событие заново'}
        </button>
      )}
      <button
        type="button"
        className="button primary"
        disabled={isBusy || !isReachable}
        onClick={() => creations.check(operation)}
      >
        Проверить результат
      </button>
    </>
  );
}

/** Lists unconfirmed creations above the month, and shows the details of one. */
export function PendingCreations(props: Props & { disabled: boolean; onOpen: () => void }) {
  const { creations, state, disabled, onOpen } = props;
  const { pending, checked, isBusy, error, notice } = useSyncExternalStore(
    creations.subscribe,
    creations.get,
  );
  const connection = eventConnection(state);
  // Operations of other connections stay in the store and are merely left out of the lines. The
  // dialog below depends on `checked` alone, not on this filter.
  const own = pending.filter(({ connectionId }) => connectionId === connection);
  return (
    <>
      {own.map((operation) => (
        <p key={operation.operationId} className="status-line">
          <span>
            Создание события в календаре «
            {state?.calendars.find(({ id }) => id === operation.calendarId)?.name ?? 'Google'}» ожидает
            подтверждения.
          </span>
          <button
            type="button"
            className="link-button"
            disabled={disabled || isBusy}
            onClick={() => {
              onOpen();
              creations.openPending(operation);
            }}
          >
            Проверить результат
          </button>
        </p>
      ))}
      {checked && (
        <Modal
          title="Создание события Google Календаря"
          inPlace
          onClose={creations.close}
          footer={
            <>
              <button type="button" className="button" disabled={isBusy} onClick={creations.close}>
                Назад
              </button>
              <PendingButtons creations={creations} operation={checked} state={state} />
            </>
          }
        >
          <p>Подтверждение от Google ещё не получено. Проверьте, появилось ли событие.</p>
          <OutcomeNotes isBusy={isBusy} error={error} notice={notice} />
        </Modal>
      )}
    </>
  );
}
