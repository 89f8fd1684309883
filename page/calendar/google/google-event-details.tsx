/*
 * Shows one Google event in a dialog and offers the actions that the user's rights allow.
 * Reloading, editing, answering and deleting go through the `events` store, whose progress, errors
 * and notices return by subscription. Opening the web page is separate and keeps its own error
 * here. While `needsFresh` is set, editing, answering and deleting are hidden and a reload is
 * offered instead, so none of them starts from an event that has to be fetched again.
 */
import { Clock, MapPin, TextAlignStart, Trash2 } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import type {
  GoogleCalendarEvent,
  GoogleCalendarState,
  GoogleInvitationAnswer,
} from '../../../shared/calendar/google-calendar.ts';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { Modal } from '../../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { errorMessage } from '../../kit/process/error-message.ts';
import { agendaSortKey, formatAgendaDay, formatEventTimeRange } from '../event-time.ts';
import { canEditGoogleEvent, canWriteGoogleEvent, eventConnection } from './event-rights.ts';
import type { GoogleEvents } from './google-events.ts';
import { isSameRemoval } from './google-removals.ts';
import { googleCalendarColor } from './use-google-calendar.ts';
import './google-calendar.css';

/**
 * The order here is the order of the buttons. Each `answer` is compared with the `responseStatus`
 * of the invitation, so a status outside this list leaves all three unpressed.
 */
const INVITATION_RESPONSES: { answer: GoogleInvitationAnswer; label: string }[] = [
  { answer: 'accepted', label: 'Принять' },
  { answer: 'tentative', label: 'Возможно' },
  { answer: 'declined', label: 'Отклонить' },
];

/**
 * Shared by the dialog and its delete button, which need the same three values.
 */
type Props = { events: GoogleEvents; event: GoogleCalendarEvent; state: GoogleCalendarState };

export function GoogleEventDetailsDialog({ events, event, state }: Props) {
  // This subscription also keeps `DeleteButton` current: it reads the store without subscribing
  // and relies on being drawn again with the dialog.
  const { needsFresh, isBusy, error, notice } = useSyncExternalStore(events.subscribe, events.get);
  const [browserFailure, setBrowserFailure] = useState('');
  const { title, calendarId, calendarName, location, description, webUrl, invitation } = event;
  // Used for the invitation only. Editing has its own check, `canEditGoogleEvent`, so the two can
  // differ for the same event.
  const mayRespond = !needsFresh && canWriteGoogleEvent(event, state);
  // An error from the store hides a browser error, so only one message is shown at a time.
  const failure = error || browserFailure;

  function openPage(address: string) {
    // Clears the last failure first, or a successful second try would leave the old message
    // standing.
    setBrowserFailure('');
    requireDesktopBridge()
      .openExternal(address)
      .catch((cause) => setBrowserFailure(errorMessage(cause)));
  }

  return (
    <Modal
      title="Событие Google Календаря"
      wide
      inPlace
      onClose={events.back}
      footer={
        <>
          <div className="start">
            {webUrl && (
              <button type="button" className="button plain" onClick={() => openPage(webUrl)}>
                Открыть в Google Календаре
              </button>
            )}
          </div>
          {needsFresh && (
            <button type="button" className="button primary" disabled={isBusy} onClick={events.reload}>
              Обновить событие
            </button>
          )}
          {!needsFresh && canEditGoogleEvent(event, state) && (
            <button type="button" className="button primary" disabled={isBusy} onClick={events.edit}>
              Редактировать событие
            </button>
          )}
          {!needsFresh && <DeleteButton events={events} event={event} state={state} />}
          <button type="button" className="button" disabled={isBusy} onClick={events.back}>
            Назад к календарю
          </button>
        </>
      }
    >
      <article className="google-event">
        <h3>{title}</h3>
        <div className="event-facts">
          <Clock />
          <p className="event-when">
            {formatAgendaDay(agendaSortKey(event).slice(0, 10))} · {formatEventTimeRange(event)}
          </p>
          <i className="dot" style={{ '--chip': googleCalendarColor(state.calendars, calendarId) }} />
          <p>Google · {calendarName}</p>
          {location && (
            <>
              <MapPin />
              <p>{location}</p>
            </>
          )}
          {description && (
            <>
              <TextAlignStart />
              <p className="google-event-text">{description}</p>
            </>
          )}
        </div>
        {invitation && mayRespond && (
          <fieldset className="buttons" aria-label="Ответ на приглашение" disabled={isBusy}>
            {INVITATION_RESPONSES.map(({ answer, label }) => {
              // The current answer stays enabled but its click does nothing, so the same answer
              // isn't sent twice. Only `isBusy` disables the buttons, through the fieldset.
              const isChosen = invitation.responseStatus === answer;
              return (
                <button
                  key={answer}
                  type="button"
                  className={isChosen ? 'button primary' : 'button'}
                  aria-pressed={isChosen}
                  onClick={() => !isChosen && events.respond(answer)}
                >
                  {label}
                </button>
              );
            })}
          </fieldset>
        )}
        {(isBusy || notice) && (
          <p className="note" role="status">
            {isBusy ? 'Обновляем событие…' : notice}
          </p>
        )}
        {failure && <InlineError>{failure}</InlineError>}
      </article>
    </Modal>
  );
}

/**
 * Offers to delete the event, or to check an earlier deletion whose result is unknown. Both cases
 * call `askToRemove`; only the label, icon and colour differ.
 */
function DeleteButton({ events, event, state }: Props) {
  const { opened, isBusy, unconfirmed } = events.get();
  const { deleteRef, calendarId } = event;
  const connectionId = opened?.connectionId;
  // The event must have been opened through the connection that is current now. The test for
  // undefined is needed because `eventConnection` can return undefined too, and two missing
  // connections would otherwise count as equal.
  const mayDelete =
    connectionId !== undefined &&
    connectionId === eventConnection(state) &&
    canWriteGoogleEvent(event, state);
  // An event without `deleteRef` gets no button, since its `eventId` is needed for the comparison
  // below.
  if (!mayDelete || !deleteRef) return null;
  // A removal is recognised by connection, calendar and event id together, so an unconfirmed
  // removal of another event doesn't change this button.
  const isUnconfirmed = unconfirmed.some((input) =>
    isSameRemoval(input, { connectionId, calendarId, eventId: deleteRef.eventId }),
  );
  return (
    <button
      type="button"
      className={isUnconfirmed ? 'button' : 'button danger-quiet'}
      disabled={isBusy}
      onClick={events.askToRemove}
    >
      {!isUnconfirmed && <Trash2 />}
      {isUnconfirmed ? 'Проверить удаление' : 'Удалить событие'}
    </button>
  );
}
