import { type FormEvent, useState } from 'react';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { colorAt } from '../../accounts/account-colors.ts';
import { firstControl } from '../../kit/hands/focus.ts';

type Props = {
  state: GoogleCalendarState;
  busy: boolean;
  onSave: (calendarIds: string[]) => void;
  onClose: () => void;
};

export function GoogleCalendarPicker({ state, busy, onSave, onClose }: Props) {
  const { calendars } = state;
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() => new Set(state.selectedIds));

  function submit(event: FormEvent) {
    event.preventDefault();
    if (!busy) onSave(calendars.map(({ id }) => id).filter((id) => chosen.has(id)));
  }

  return (
    <form ref={focusFirst} className="panel" onSubmit={submit}>
      <fieldset disabled={busy}>
        <legend>Календари в повестке</legend>
        {calendars.length === 0 && <p className="note">Календари с доступом к событиям пока недоступны.</p>}
        {calendars.map(({ id, name, primary }, index) => (
          <label key={id} className="check">
            <input
              type="checkbox"
              checked={chosen.has(id)}
              onChange={() => setChosen(chosen.symmetricDifference(new Set([id])))}
            />
            <i className="dot" style={{ '--chip': colorAt(index) }} />
            <span>
              {name} {primary && <small>Основной календарь</small>}
            </span>
          </label>
        ))}
        <div className="buttons">
          <button type="submit" className="button primary">
            {busy ? 'Сохраняем…' : 'Сохранить выбор'}
          </button>
          <button type="button" className="button" onClick={onClose}>
            Отмена
          </button>
        </div>
      </fieldset>
    </form>
  );
}

/** Runs once, when the list opens. */
function focusFirst(form: HTMLFormElement | null): void {
  if (form) firstControl(form)?.focus();
}
