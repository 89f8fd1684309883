import { RefreshCw, Settings } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { dateFormat } from '../../kit/date-format.ts';
import { type GoogleCalendar, monthOf, rightsText } from './google-calendar.ts';
import './google-calendar.css';

const formatTime = dateFormat({ dateStyle: 'short', timeStyle: 'short' });

type Props = { google: GoogleCalendar; month: string; disabled: boolean; onOpenSettings: () => void };

/** The status of Google Calendar above the month. */
export function GoogleCalendarAgendaCard({ google, month, disabled, onOpenSettings }: Props) {
  const view = useSyncExternalStore(google.subscribe, google.get);
  const { state, isLoading } = view;
  const { error, stale, updatedAt } = monthOf(view, month);
  const time = updatedAt && formatTime(new Date(updatedAt));
  const status = state?.status;

  let line = '';
  if (status === 'reauthorize') line = 'Войдите заново в настройках календарей.';
  else if (stale && time) line = `Последняя сохранённая копия от ${time}.`;
  else if (isLoading) line = 'Обновляем календари Google…';
  else if (time) line = `Обновлено ${time}`;
  else if (status === 'connected' && state?.selectedIds.length === 0)
    line = 'Выберите календари в настройках.';

  return (
    <section className="panel google-card" aria-label="Google Календарь">
      <h4>Google Календарь</h4>
      <div className="buttons">
        {(status === 'connected' || (!state && error)) && (
          <button
            type="button"
            className="button plain"
            disabled={disabled || isLoading}
            onClick={google.refresh}
          >
            <RefreshCw className={isLoading ? 'spin' : ''} />
            Обновить
          </button>
        )}
        <button type="button" className="button plain" disabled={disabled} onClick={onOpenSettings}>
          <Settings />
          Настройки календарей
        </button>
      </div>
      <small>
        {status === 'connected' && state?.email && `${state.email} · ${rightsText(state)}`}
        {status === 'disconnected' && 'Аккаунт не подключён.'}
        {status === 'unavailable' && 'Настройте подключение к Google Календарю.'}
      </small>
      <small role="status">{line}</small>
      {error && <InlineError>{error}</InlineError>}
    </section>
  );
}
