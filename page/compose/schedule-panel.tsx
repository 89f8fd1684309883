import { DateField } from '../kit/date-field.tsx';
import { focusField } from '../kit/focus.ts';

type Props = {
  /** What the date-and-time field holds. */
  time: string;
  hasConsent: boolean;
  isShared: boolean;
  isBusy: boolean;
  canSchedule: boolean;
  onTime: (time: string) => void;
  onConsent: (hasConsent: boolean) => void;
  onSchedule: () => void;
};

export function SchedulePanel(props: Props) {
  const { time, hasConsent, isShared, isBusy, canSchedule, onTime, onConsent, onSchedule } = props;
  return (
    <div className="panel schedule-panel">
      <div>
        <DateField
          ref={focusField}
          label="Дата и время отправки"
          type="datetime-local"
          value={time}
          disabled={isBusy}
          onChange={onTime}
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
              onChange={() => onConsent(!hasConsent)}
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
