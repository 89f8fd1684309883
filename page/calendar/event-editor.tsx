import { Trash2 } from 'lucide-react';
import { type FormEvent, useState, useSyncExternalStore } from 'react';
import type { ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import type { CalendarScreen } from './calendar-screen.ts';
import { EventFields } from './event-fields.tsx';
import type { CalendarEventForm } from './event-form.ts';

type Props = { screen: CalendarScreen; initial: CalendarEventForm; edited: ListedCalendarEvent };

export function EventEditor({ screen, initial, edited }: Props) {
  const [form, setForm] = useState(initial);
  const { isBusy, error } = useSyncExternalStore(screen.subscribe, screen.get);

  function submit(event: FormEvent) {
    event.preventDefault();
    void screen.save(form, edited);
  }

  async function remove(event: ListedCalendarEvent) {
    const place = event.sharedCalendar ? 'общего календаря Velmora Sync' : 'календаря на этом ПК';
    const question = `Удалить это событие из ${place}?`;
    if (await confirmStep(question, { confirm: 'Удалить', destructive: true })) await screen.remove(event);
  }

  return (
    <Modal title="Событие календаря" inPlace onClose={screen.back}>
      <form className="event-form" onSubmit={submit}>
        <EventFields form={form} disabled={isBusy} onChange={setForm} />
        {error && <InlineError>{error}</InlineError>}
        <div className="modal-actions">
          <div className="start">
            <button
              type="button"
              className="button danger-quiet"
              disabled={isBusy}
              onClick={() => remove(edited)}
            >
              <Trash2 />
              Удалить
            </button>
          </div>
          <button type="button" className="button" disabled={isBusy} onClick={screen.back}>
            Отмена
          </button>
          <button type="submit" className="button primary" disabled={isBusy}>
            {isBusy ? 'Сохраняем…' : 'Сохранить'}
          </button>
        </div>
      </form>
    </Modal>
  );
}
