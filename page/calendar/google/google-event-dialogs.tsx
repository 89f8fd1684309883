/*
 * Draws the dialogs for one opened Google event: its details, the edit form, or the deletion
 * question. The outer component subscribes to the events store and picks what to show; the dialogs
 * below it read the rest with a plain `events.get()` during the same render. Buttons hand control
 * back to that store, and no dialog here keeps state of its own.
 */
import { type FormEvent, useSyncExternalStore } from 'react';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import { EventFields } from '../event-fields.tsx';
import type { CalendarEventForm } from '../event-form.ts';
import { eventConnection } from './event-rights.ts';
import { googleCalendarTarget } from './google-calendar.ts';
import { GoogleEventDetailsDialog } from './google-event-details.tsx';
import type { GoogleEvents } from './google-events.ts';
import type { GoogleDeletePhase } from './google-removals.ts';
import { OutcomeNotes } from './outcome-notes.tsx';

type Props = { events: GoogleEvents; state: GoogleCalendarState | undefined };

/** Shows an opened Google event, its form, or the question before its deletion. */
export function GoogleEventDialogs({ events, state }: Props) {
  const { opened, form, removal } = useSyncExternalStore(events.subscribe, events.get);
  const target = googleCalendarTarget(state);
  // The opened event remembers the target it was opened with. For 'sync' the owner must match too:
  // an event opened under 'anna' loses its details once the state belongs to another owner. Two
  // undefined targets count as equal.
  const isSameCalendar =
    opened?.target?.source === target?.source &&
    (opened?.target?.source !== 'sync' ||
      (target?.source === 'sync' && target.syncOwner === opened.target.syncOwner));
  if (!opened) return null;
  // The form stays open even if the connection to Google ends.
  if (form) return <GoogleEventEditor events={events} form={form} />;
  // Details need a connected state and the same calendar, but the deletion dialog does not. A
  // question already asked stays on screen when the connection changes and can say so itself.
  return (
    <>
      {state?.status === 'connected' && isSameCalendar && (
        <GoogleEventDetailsDialog events={events} event={opened.event} state={state} />
      )}
      {removal && <DeleteDialog events={events} state={state} title={opened.event.title} />}
    </>
  );
}

function GoogleEventEditor({ events, form }: { events: GoogleEvents; form: CalendarEventForm }) {
  // No subscription is needed here, because the parent renders again on each store change and this
  // component with it.
  const { isBusy, needsFresh, error } = events.get();

  function submit(event: FormEvent) {
    event.preventDefault();
    void events.save();
  }

  // While `needsFresh` is set, a plain button that loads the current version takes the place of
  // the submit button.
  return (
    <Modal title="Редактировать событие Google Календаря" inPlace onClose={events.back}>
      <form className="event-form" onSubmit={submit}>
        <EventFields form={form} disabled={isBusy} onChange={events.type} />
        <p className="note">
          {needsFresh
            ? 'Свежая версия заменит значения в форме.'
            : 'Google уведомит участников об изменениях.'}
        </p>
        {error && <InlineError>{error}</InlineError>}
        <div className="modal-actions">
          <button type="button" className="button" disabled={isBusy} onClick={events.back}>
            Отмена
          </button>
          {needsFresh ? (
            <button type="button" className="button primary" disabled={isBusy} onClick={events.openFresh}>
              {isBusy ? 'Загружаем…' : 'Открыть свежую версию'}
            </button>
          ) : (
            <button type="submit" className="button primary" disabled={isBusy}>
              {isBusy ? 'Сохраняем…' : 'Сохранить'}
            </button>
          )}
        </div>
      </form>
    </Modal>
  );
}

/**
 * 'present' and 'stale' share a label because `continueRemoval` loads the current version for
 * both. The `Record` type makes a new phase without a label a type error.
 */
const DELETE_ACTIONS: Record<GoogleDeletePhase, string> = {
  confirm: 'Удалить событие',
  check: 'Проверить результат',
  present: 'Открыть свежую версию',
  stale: 'Открыть свежую версию',
};

type DeleteProps = Props & { title: string };

function DeleteDialog({ events, state, title }: DeleteProps) {
  const { removal, isBusy, error, notice } = events.get();
  if (!removal) return null;
  const { phase, input } = removal;
  // The removal keeps the connection it was asked under. If the state now gives another one, the
  // action is disabled, while the way back stays open unless a request is running.
  const isOther = input.connectionId !== eventConnection(state);
  return (
    <Modal
      title="Удалить событие Google Календаря"
      inPlace
      onClose={events.back}
      footer={
        <>
          <button type="button" className="button" disabled={isBusy} onClick={events.back}>
            {phase === 'confirm' ? 'Отмена' : 'Назад'}
          </button>
          <button
            type="button"
            className={phase === 'confirm' ? 'button danger' : 'button primary'}
            disabled={isBusy || isOther}
            onClick={events.continueRemoval}
          >
            {DELETE_ACTIONS[phase]}
          </button>
        </>
      }
    >
      <p>
        <b>{title}</b>
      </p>
      {phase === 'confirm' && <p>Google сообщит участникам об отмене встречи.</p>}
      {isOther && <InlineError>Подключение Google изменилось. Вернитесь к списку событий.</InlineError>}
      <OutcomeNotes isBusy={isBusy} error={error} notice={notice} />
    </Modal>
  );
}
