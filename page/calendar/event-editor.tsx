import { Trash2 } from 'lucide-react';
import { type FormEvent, useState, useSyncExternalStore } from 'react';
import type { ListedCalendarEvent } from '../../shared/calendar/calendar-event.ts';
import { confirmStep } from '../kit/confirm.tsx';
import { InlineError } from '../kit/inline-error.tsx';
import { Modal } from '../kit/modal.tsx';
import { TextField } from '../kit/text-field.tsx';
import type { CalendarScreen } from './calendar-screen.ts';
import { type CalendarEventForm, withAllDay, withStart } from './event-form.ts';

type Props = { screen: CalendarScreen; initial: CalendarEventForm; edited?: ListedCalendarEvent | undefined };

export function EventEditor({ screen, initial, edited }: Props) {
  const [form, setForm] = useState(initial);
  const { isBusy, error } = useSyncExternalStore(screen.subscribe, screen.get);
  const { allDay } = form;
  const when = { type: allDay ? 'date' : 'datetime-local', ...(!allDay && { step: 1 }), required: true };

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
    <Modal title={edited ? 'Событие календаря' : 'Новое событие'} inPlace onClose={screen.back}>
      <form className="event-form" onSubmit={submit}>
        <fieldset disabled={isBusy}>
          <TextField
            label="Название"
            required
            maxLength={200}
            value={form.title}
            onChange={(title) => setForm({ ...form, title })}
          />
          <div className="event-time">
            <label className="check">
              <input
                type="checkbox"
                checked={allDay}
                onChange={({ target }) => setForm(withAllDay(form, target.checked))}
              />
              Весь день
            </label>
            <TextField
              {...when}
              label="Начало"
              value={form.start}
              onChange={(start) => setForm(withStart(form, start))}
            />
            <TextField
              {...when}
              label={allDay ? 'Последний день' : 'Окончание'}
              min={form.start}
              value={form.end}
              onChange={(end) => setForm({ ...form, end })}
            />
            {!allDay && <p className="note">Время по часовому поясу компьютера.</p>}
          </div>
          <TextField
            label="Место"
            maxLength={240}
            value={form.location}
            onChange={(location) => setForm({ ...form, location })}
          />
          <label className="field">
            Заметки
            <textarea
              rows={4}
              maxLength={1800}
              value={form.description}
              onChange={({ target }) => setForm({ ...form, description: target.value })}
            />
          </label>
        </fieldset>
        {error && <InlineError>{error}</InlineError>}
        <div className="modal-actions">
          {edited && (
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
          )}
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
