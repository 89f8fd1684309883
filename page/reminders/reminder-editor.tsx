import { CalendarClock, Hourglass, type LucideIcon, Mail, Sunrise } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import { DateField } from '../kit/controls/date-field.tsx';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { useSingleAction } from '../kit/state/single-action.ts';
import { reminderErrorText } from './reminder-failure.ts';
import { chosenTime, firstReminderTime, type ReminderChoice, requireDueTime } from './reminder-time.ts';
import './reminders.css';

const REMINDER_CHOICES: { when: ReminderChoice['when']; label: string; icon: LucideIcon }[] = [
  { when: 'custom', label: 'Выбрать дату и время', icon: CalendarClock },
  { when: 'hour', label: 'Через час', icon: Hourglass },
  { when: 'tomorrow', label: 'Завтра в 09:00', icon: Sunrise },
];

type Props = {
  subject: string;
  /** The current time of a reminder that is being moved. */
  initialDueAt?: string;
  onClose: () => void;
  /** Rejects with the text to show. The caller closes the editor. */
  onSave: (dueAt: string) => Promise<unknown>;
};

export function ReminderEditor({ subject, initialDueAt, onClose, onSave }: Props) {
  const [when, setWhen] = useState<ReminderChoice['when']>('custom');
  const [text, setText] = useState(() => firstReminderTime(initialDueAt, Date.now()));
  const lastAttempt = useRef<{ choice: ReminderChoice; time: Date }>(undefined);
  const { busy, failure, setFailure, run } = useSingleAction(reminderErrorText);

  function submit(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      const choice: ReminderChoice = when === 'custom' ? { when, text } : { when };
      const now = Date.now();
      const last = lastAttempt.current;
      // If the answer to a request was lost, repeating it unchanged finds the reminder that was already created.
      const time = last && isSame(last.choice, choice) ? last.time : chosenTime(choice, now);
      const dueAt = requireDueTime(time, now);
      lastAttempt.current = { choice, time };
      await onSave(dueAt);
    });
  }

  return (
    <Modal
      title={initialDueAt ? 'Перенести напоминание' : 'Напомнить позже'}
      inPlace={initialDueAt !== undefined}
      busy={busy}
      onClose={onClose}
    >
      <form onSubmit={submit}>
        <p className="reminder-subject" title={subject || undefined}>
          <Mail aria-hidden="true" />
          <b className="ellipsis">{subject || 'Письмо'}</b>
        </p>
        <fieldset className="reminder-choices" disabled={busy}>
          <legend>Когда напомнить</legend>
          {REMINDER_CHOICES.map(({ when: value, label, icon: Icon }) => (
            <label key={value}>
              <input
                type="radio"
                name="reminder-time"
                checked={when === value}
                onChange={() => {
                  setWhen(value);
                  setFailure('');
                }}
              />
              <Icon aria-hidden="true" />
              {label}
            </label>
          ))}
        </fieldset>
        <div className="reminder-when">
          {when === 'custom' && (
            <DateField
              label="Дата и время"
              type="datetime-local"
              required
              value={text}
              disabled={busy}
              onChange={(value) => {
                setText(value);
                setFailure('');
              }}
            />
          )}
          <div className="note">
            <p>Письмо снова станет непрочитанным. Напоминание придёт, если уведомления включены.</p>
            {when === 'custom' && <p>Время указано в часовом поясе устройства.</p>}
          </div>
        </div>
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons busy={busy} onCancel={onClose}>
          {busy ? 'Сохраняем…' : 'Сохранить напоминание'}
        </FormButtons>
      </form>
    </Modal>
  );
}

function isSame(one: ReminderChoice, other: ReminderChoice): boolean {
  return (
    one.when === other.when && (one.when !== 'custom' || other.when !== 'custom' || one.text === other.text)
  );
}
