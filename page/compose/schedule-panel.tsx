import { useState } from 'react';

type Props = {
  accountId: string;
  isShared: boolean;
  isBusy: boolean;
  canSchedule: boolean;
  onSchedule: (localTime: string, hasConsent: boolean) => void;
};

export function SchedulePanel({ accountId, isShared, isBusy, canSchedule, onSchedule }: Props) {
  const [time, setTime] = useState('');
  /** It is given for one sender. */
  const [consentedFor, setConsentedFor] = useState<string>();
  const hasConsent = consentedFor === accountId;
  return (
    <div className="schedule-panel">
      <label className="field">
        Дата и время отправки
        <input
          type="datetime-local"
          value={time}
          disabled={isBusy}
          onChange={({ target }) => setTime(target.value)}
        />
      </label>
      <button
        type="button"
        className="button"
        disabled={!canSchedule || time === '' || (isShared && !hasConsent)}
        onClick={() => onSchedule(time, hasConsent)}
      >
        Запланировать
      </button>
      {isShared ? (
        <>
          <p className="note">
            Velmora Sync временно хранит копию письма и вложений, зашифрованную ключом сервера. Письмо
            отправится, даже если устройства выключены.
          </p>
          <label className="check">
            <input
              type="checkbox"
              checked={hasConsent}
              disabled={isBusy}
              onChange={() => setConsentedFor(hasConsent ? undefined : accountId)}
            />
            Разрешить отправку через Velmora Sync
          </label>
        </>
      ) : (
        <p className="note">Письмо отправится, пока Velmora Mail открыт, или при следующем запуске.</p>
      )}
    </div>
  );
}
