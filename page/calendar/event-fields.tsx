import { type ReactNode, useRef } from 'react';
import { DateField } from '../kit/controls/date-field.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { type CalendarEventForm, endAfterStart, type SettledTime, withAllDay } from './event-form.ts';

type Props = {
  form: CalendarEventForm;
  disabled: boolean;
  onChange: (form: CalendarEventForm) => void;
  /** The choice of a calendar for a new event. */
  children?: ReactNode;
};

/** The fields that all calendars share. */
export function EventFields({ form, disabled, onChange, children }: Props) {
  const { allDay } = form;
  const when = {
    type: allDay ? 'date' : 'datetime-local',
    ...(!allDay && { step: 1 }),
    required: true,
  } as const;
  const settled = useRef<SettledTime>({ ...form, hasOwnEnd: false });

  function settle(changed: CalendarEventForm, hasOwnEnd = settled.current.hasOwnEnd) {
    settled.current = { ...changed, hasOwnEnd };
    onChange(changed);
  }

  return (
    <fieldset disabled={disabled}>
      <TextField
        data-focus-first
        label="Название"
        required
        maxLength={200}
        value={form.title}
        onChange={(title) => onChange({ ...form, title })}
      />
      {children}
      <div className="event-time">
        <label className="check">
          <input
            type="checkbox"
            checked={allDay}
            onChange={({ target }) => settle(withAllDay(form, target.checked))}
          />
          Весь день
        </label>
        <DateField
          {...when}
          label="Начало"
          value={form.start}
          onChange={(start) => onChange({ ...form, start, end: endAfterStart(settled.current, start) })}
          onBlur={() => {
            if (form.start) settled.current = { ...form, hasOwnEnd: settled.current.hasOwnEnd };
          }}
        />
        <DateField
          {...when}
          label={allDay ? 'Последний день' : 'Окончание'}
          min={form.start}
          value={form.end}
          onChange={(end) => settle({ ...form, end }, true)}
        />
        {!allDay && <p className="note">Время по часовому поясу компьютера.</p>}
      </div>
      <TextField
        label="Место"
        maxLength={240}
        value={form.location}
        onChange={(location) => onChange({ ...form, location })}
      />
      <label className="field">
        Заметки
        <textarea
          rows={4}
          maxLength={1800}
          value={form.description}
          onChange={({ target }) => onChange({ ...form, description: target.value })}
        />
      </label>
    </fieldset>
  );
}
