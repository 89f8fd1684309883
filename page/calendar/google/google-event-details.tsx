import type { GoogleCalendarEvent } from '../../../shared/calendar/google-calendar.ts';
import { requireDesktopBridge } from '../../kit/bridge.ts';
import { InlineError } from '../../kit/inline-error.tsx';
import { Modal } from '../../kit/modal.tsx';
import { useSingleAction } from '../../kit/single-action.ts';
import { agendaSortKey, formatAgendaDay, formatEventTimeRange } from '../event-time.ts';
import './google-calendar.css';

type Props = { event: GoogleCalendarEvent; onBack: () => void };

export function GoogleEventDetailsDialog({ event, onBack }: Props) {
  const { title, calendarName, location, description, webUrl } = event;
  const { failure, run } = useSingleAction();
  return (
    <Modal
      title="Событие Google Календаря"
      wide
      inPlace
      onClose={onBack}
      footer={
        <>
          {webUrl && (
            <div className="start">
              <button
                type="button"
                className="button plain"
                onClick={() => run(() => requireDesktopBridge().openExternal(webUrl))}
              >
                Открыть в Google Календаре
              </button>
            </div>
          )}
          <button type="button" className="button" onClick={onBack}>
            Назад к календарю
          </button>
        </>
      }
    >
      <article className="google-event">
        <h3>{title}</h3>
        <p>
          {formatAgendaDay(agendaSortKey(event).slice(0, 10))} · {formatEventTimeRange(event)}
        </p>
        <p className="note">Google · {calendarName}</p>
        {location && <p>{location}</p>}
        {description && <p className="google-event-text">{description}</p>}
        {failure && <InlineError>{failure}</InlineError>}
      </article>
    </Modal>
  );
}
