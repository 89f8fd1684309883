/*
 * Renders the settings section in which a user connects, reconnects or disconnects Google Calendar
 * and chooses calendars. What is shown comes from one store made by `createGoogleCalendar`: the
 * component subscribes to its view, the buttons call its methods, and the outcome returns as a
 * changed view. Disconnecting takes a detour through a helper that asks for confirmation first.
 * While an action runs, `working` locks the other action buttons and is reported to the
 * surrounding settings through `onOwnWork`. Loading is tied to mounting: `follow` starts it, and
 * the function it returns stops it.
 */
import { Calendar } from 'lucide-react';
import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { GoogleCalendarState } from '../../../shared/calendar/google-calendar.ts';
import { InlineError } from '../../kit/controls/inline-error.tsx';
import { confirmStep } from '../../kit/overlays/confirm.tsx';
import type { SettingsSectionProps } from '../../workspace/settings-section.ts';
import {
  createGoogleCalendar,
  type GoogleCalendar,
  googleCalendarTarget,
  rightsText,
} from './google-calendar.ts';
import { GoogleCalendarPicker } from './google-calendar-picker.tsx';
import './google-calendar.css';

type Props = Pick<SettingsSectionProps, 'onOwnWork'>;

export function GoogleCalendarSettings({ onOwnWork }: Props) {
  // The check sits in a component of its own, so that the hooks below run unconditionally. Without
  // the desktop bridge the store must not be followed, because its first load would already need
  // that bridge.
  if (window.velmora) return <ConnectionSettings onOwnWork={onOwnWork} />;
  return (
    <section className="google-settings" aria-label="Google Календарь">
      <p className="note">Подключение календарей доступно в настольном приложении.</p>
    </section>
  );
}

function ConnectionSettings({ onOwnWork }: Props) {
  // The initializer runs once per mounted component, so renders share one store and its running
  // requests. No month is passed, so `load` asks for the state only and fetches no events.
  const [google] = useState(() => createGoogleCalendar());
  const view = useSyncExternalStore(google.subscribe, google.get);
  // `follow` returns its own cleanup, which the effect hands on to React. Besides removing the
  // listeners, that cleanup raises the load counters, so answers arriving after unmounting are
  // ignored.
  useEffect(() => google.follow(), [google]);
  const { state, working, isLoading, choosing, cancelling, browserNotice } = view;
  // An action error wins over a load error. `run` reloads after a failed action, and that reload
  // clears only `loadError`, so the reason for the failure stays visible.
  const error = view.actionError || view.loadError;
  const status = state?.status;
  // Reports undefined while nothing runs. Only `connect` comes with a cancel function, because
  // `google.cancel` returns at once for other actions.
  useEffect(() => {
    onOwnWork(working && { cancel: working === 'connect' ? google.cancel : undefined });
  }, [working, google, onOwnWork]);
  const chooser = useRef<HTMLButtonElement>(null);
  const wasChoosing = useRef(false);
  // Gives the focus back to the button once the picker closes. The ref holds the previous value,
  // so a first render with `choosing` false moves no focus, while a change from true to false
  // does. The button may be gone by then, for example after disconnecting, hence the optional
  // call.
  useEffect(() => {
    if (wasChoosing.current && !choosing) chooser.current?.focus();
    wasChoosing.current = choosing;
  }, [choosing]);

  return (
    <section className="google-settings" aria-label="Google Календарь">
      <header>
        <span className="chip" aria-hidden="true">
          <Calendar />
        </span>
        <div>
          <h3>Google Календарь</h3>
          {state?.email && <p className="note">{accountLine(state)}</p>}
        </div>
      </header>
      {status === 'unavailable' && (
        <p className="note">
          {state?.canImportClient
            ? 'Импортируйте JSON клиента типа «Приложение для компьютера» из отдельного проекта Google Cloud.'
            : 'В этой сборке не настроен вход в Google Календарь.'}
        </p>
      )}
      {status === 'disconnected' && !working && (
        <p className="note">Подключите аккаунт, чтобы видеть события Google в повестке.</p>
      )}
      <div className="buttons">
        {working === 'connect' && (
          <button type="button" className="button" disabled={cancelling} onClick={google.cancel}>
            Отменить вход
          </button>
        )}
        {working !== 'connect' && (status === 'disconnected' || status === 'reauthorize') && (
          <button
            type="button"
            className="button primary"
            disabled={Boolean(working)}
            onClick={google.connect}
          >
            {status === 'reauthorize' ? 'Войти заново' : 'Подключить Google Календарь'}
          </button>
        )}
        {state?.canConnectViaSync && (
          <button type="button" className="button" disabled={Boolean(working)} onClick={google.openSync}>
            Подключить через Velmora Sync
          </button>
        )}
        {state?.canImportClient && (
          <button type="button" className="button" disabled={Boolean(working)} onClick={google.importClient}>
            {status === 'unavailable' ? 'Импортировать JSON OAuth' : 'Заменить JSON OAuth'}
          </button>
        )}
        {status === 'connected' && (
          <button
            ref={chooser}
            type="button"
            className="button"
            aria-expanded={choosing}
            disabled={Boolean(working)}
            onClick={() => google.setChoosing(!choosing)}
          >
            Выбрать календари
          </button>
        )}
        {!state && error && (
          <button type="button" className="button" disabled={isLoading} onClick={google.refresh}>
            Повторить
          </button>
        )}
        {state && canDisconnect(state) && (
          <button
            type="button"
            className="button danger-quiet"
            disabled={Boolean(working)}
            onClick={() => disconnect(google, state)}
          >
            Отключить
          </button>
        )}
      </div>
      {error && <InlineError>{error}</InlineError>}
      {browserNotice && !(state?.source === 'sync' && status === 'connected') && (
        <p className="note">
          Войдите в браузере в тот же аккаунт Velmora Sync, подключите Google Календарь и вернитесь в
          приложение.
        </p>
      )}
      <p className="note" role="status">
        {statusText(view, error)}
      </p>
      {state && status === 'connected' && choosing && (
        <GoogleCalendarPicker
          state={state}
          busy={Boolean(working)}
          onSave={google.save}
          onClose={() => google.setChoosing(false)}
        />
      )}
    </section>
  );
}

/**
 * A connected account gets three parts: address, rights and source, for example the address
 * followed by "Только чтение" and "На этом ПК" for a local read-only account. Other statuses show
 * the address alone.
 */
function accountLine(state: GoogleCalendarState): string {
  const { email = '', status, source } = state;
  if (status !== 'connected') return email;
  return `${email} · ${rightsText(state)} · ${source === 'sync' ? 'Через Velmora Sync' : 'На этом ПК'}`;
}

/**
 * `reauthorize` is included so that an account can be removed without signing in again. An
 * `unavailable` state counts only if it still names an account.
 */
const canDisconnect = ({ status, email }: GoogleCalendarState) =>
  status === 'connected' || status === 'reauthorize' || (status === 'unavailable' && email !== undefined);

/**
 * `state` is the one drawn when the button was clicked. The target is derived from it and not from
 * the store, so the request names the account in the question even if the view changes while the
 * dialog is open.
 */
async function disconnect(google: GoogleCalendar, state: GoogleCalendarState): Promise<void> {
  const question =
    state.source === 'sync'
      ? 'Отключить Google Календарь на всех устройствах и удалить сохранённые в Velmora события Google?'
      : 'Отключить Google Календарь и удалить его сохранённые события с этого ПК?';
  if (await confirmStep(question, { confirm: 'Отключить', destructive: true })) {
    await google.disconnect(googleCalendarTarget(state));
  }
}

/**
 * The running action is checked first, because `state` still holds the previous answer until it
 * ends: signing in again from `reauthorize` shows the browser hint, not the request to sign in.
 * `select` and `connect-sync` have no text here and fall through to the state.
 */
function statusText(view: ReturnType<GoogleCalendar['get']>, error: string): string {
  const { state, working, isLoading, choosing } = view;
  if (working === 'connect') return 'Подтвердите вход в браузере.';
  if (working === 'import-client') return 'Проверяем файл OAuth…';
  if (working === 'disconnect') return 'Отключаем Google Календарь…';
  if (state?.status === 'reauthorize') return 'Для доступа к событиям войдите в тот же аккаунт Google.';
  // Before the first load starts, `isLoading` is false and there is no error, so that case counts
  // as loading too. After a failed load the text is empty, since the error is already shown above
  // it.
  if (!state) return isLoading || !error ? 'Загружаем настройки календарей…' : '';
  if (state.status !== 'connected' || choosing) return '';
  // Reached only when connected with the picker closed. Three selected ids give "Выбрано
  // календарей: 3", and an empty selection asks the user to choose.
  const count = state.selectedIds.length;
  return count > 0 ? `Выбрано календарей: ${count}` : 'Выберите календари для повестки.';
}
