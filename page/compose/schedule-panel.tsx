/*
 * Keeps the plan for sending a letter later and draws the panel where the user sets it. The hook
 * belongs in a component that outlives the panel; its result comes back in as `plan`, and the
 * panel writes to it through the setters. Scheduling itself is left to `onSchedule`, which gets no
 * arguments, so its owner has to read the time from the same plan.
 */
import { useState } from 'react';
import { DateField } from '../kit/controls/date-field.tsx';
import { focusField } from '../kit/hands/focus.ts';

/** The planned time of sending. It is kept while the panel is closed. */
export function useSendingPlan() {
  const [isOpen, setOpen] = useState(false);
  /** The value of the date-and-time field. */
  const [time, setTime] = useState('');
  const [hasConsent, setConsent] = useState(false);
  return {
    isOpen,
    time,
    hasConsent,
    setTime,
    setConsent,
    // Opening and closing both withdraw the consent, so it must be given afresh each time the
    // panel opens.
    toggle(): void {
      setOpen(!isOpen);
      setConsent(false);
    },
  };
}

type Props = {
  plan: ReturnType<typeof useSendingPlan>;
  isShared: boolean;
  isBusy: boolean;
  /**
   * The button looks at this and not at `isBusy`, which locks just the inputs.
   */
  canSchedule: boolean;
  onSchedule: () => void;
};

/**
 * An empty time blocks the button, but a past one does not.
 */
export function SchedulePanel({ plan, isShared, isBusy, canSchedule, onSchedule }: Props) {
  const { time, hasConsent, setTime, setConsent } = plan;
  return (
    <div className="panel schedule-panel">
      <div>
        <DateField
          ref={focusField}
          label="Дата и время отправки"
          type="datetime-local"
          value={time}
          disabled={isBusy}
          onChange={setTime}
        />
        <button
          type="button"
          className="button tonal"
          disabled={!canSchedule || time === '' || (isShared && !hasConsent)}
          onClick={onSchedule}
        >
          Запланировать
        </button>
      </div>
      {isShared ? (
        <div>
          <p className="note">
            Velmora Sync временно хранит копию письма и вложений, зашифрованную ключом сервера. Письмо
            отправится, даже если устройства выключены.
          </p>
          <label className="check">
            <input
              type="checkbox"
              checked={hasConsent}
              disabled={isBusy}
              onChange={() => setConsent(!hasConsent)}
            />
            Разрешить отправку через Velmora Sync
          </label>
        </div>
      ) : (
        <p className="note">Письмо отправится, пока Velmora Mail открыт, или при следующем запуске.</p>
      )}
    </div>
  );
}
