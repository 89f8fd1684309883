import { Check, LoaderCircle, Plus } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import { ChoiceGroup } from '../kit/controls/choice-group.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import { connectMailbox } from './connect-call.ts';
import {
  type ConnectForm,
  type Connection,
  type ConnectWay,
  connectCall,
  connectionOf,
  EMPTY_CONNECT_FORM,
  withOwnProvider,
} from './connection.ts';
import { ConnectionFields } from './connection-fields.tsx';
import { PROVIDER_GRID } from './provider-presets.ts';
import './account-forms.css';

type Props = {
  capabilities: CloudMailCapabilities;
  /** Set when signing in to sync would offer more ways to connect. */
  onSyncSettings: (() => void) | undefined;
  /** Set if the computer lacks the keyring without which no mailbox can be stored. */
  keyringAdvice?: string | undefined;
  /** Called when the mailbox is connected. Closes the dialog. */
  onAdded: () => Promise<void>;
  onClose: () => void;
};

export default function AccountDialog({ workspace, onClose }: DialogProps<'account'>) {
  const { mailConnections, sync, withoutSyncService, keyringAdvice } = useWorkspace().state.snapshot;
  const mayMissSync = window.velmora && !withoutSyncService && !sync.connected;
  return (
    <AddAccountDialog
      capabilities={mailConnections}
      onSyncSettings={mayMissSync ? () => workspace.openSettings('sync') : undefined}
      keyringAdvice={keyringAdvice}
      onAdded={async () => {
        await workspace.refreshStateSnapshot();
        workspace.raiseReload();
        workspace.showToast('Почтовый аккаунт подключён');
        onClose();
      }}
      onClose={onClose}
    />
  );
}

type CancelOperation = 'cancelCloudMailboxAuth' | 'cancelMicrosoftAuth' | 'accountCancelMailOAuth';

const WAITING: Readonly<Record<ConnectWay, { label: string; cancel?: CancelOperation }>> = {
  cloud: { label: 'Ожидаем входа…', cancel: 'cancelCloudMailboxAuth' },
  browser: { label: 'Ожидаем входа…', cancel: 'accountCancelMailOAuth' },
  microsoft: { label: 'Подключаем Microsoft…', cancel: 'cancelMicrosoftAuth' },
  managed: { label: 'Проверяем подключение…' },
  password: { label: 'Проверяем подключение…' },
};

export function AddAccountDialog(props: Props) {
  const { capabilities, onSyncSettings, keyringAdvice, onAdded, onClose } = props;
  const [form, setForm] = useState(EMPTY_CONNECT_FORM);
  const address = useRef<HTMLInputElement>(null);
  const { busy, failure, setFailure, run } = useSingleAction();
  /** The running sign-in keeps its settings, even if the sync service changes what it offers meanwhile. */
  const [started, setStarted] = useState<Connection>();
  const connection = (busy && started) || connectionOf(form, capabilities);
  const { way, signInName, waitsFor } = connection;

  const change = (fields: Partial<ConnectForm>) => setForm((current) => ({ ...current, ...fields }));
  /** An error of the previous way to connect no longer applies. */
  function choose(fields: Partial<ConnectForm>) {
    setFailure('');
    change(fields);
  }

  function chooseProvider(provider: ConnectForm['provider']) {
    const isOther = provider !== form.provider;
    const emptied = { method: 'browser', onThisPc: false, password: '', loginOptions: {} } as const;
    flushSync(() => choose({ provider, isProviderChosen: true, ...(isOther && emptied) }));
    // Focuses the next empty field, if this provider has one.
    address.current?.focus();
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    if (waitsFor) return;
    const matched = way === 'browser' || way === 'cloud' ? form : withOwnProvider(form);
    // The provider of the address may need other fields, so the form is shown again instead of being sent.
    if (matched !== form) return choose(matched);
    void run(async () => {
      setStarted(connection);
      await connectMailbox(connectCall(form, connection));
      change({ password: '' });
      await onAdded();
    });
  }

  /** While a sign-in waits in the browser, this button cancels it. The sign-in then reports its own end. */
  async function cancel() {
    if (!busy) return onClose();
    const operation = WAITING[way].cancel;
    try {
      if (operation) await requireDesktopBridge()[operation]();
    } catch (error) {
      setFailure(errorMessage(error));
    }
  }

  return (
    <Modal title="Подключить почту" onClose={cancel}>
      <form className="account-form" onSubmit={submit}>
        <p className="note">
          {signInName
            ? 'Выберите аккаунт в браузере и разрешите Velmora Mail доступ к почте.'
            : 'Velmora Mail подключается к вашему почтовому серверу по защищённому соединению.'}
        </p>
        {keyringAdvice && <InlineError>{keyringAdvice}</InlineError>}
        <ProviderGrid chosen={form.provider} disabled={busy} onChoose={chooseProvider} />
        {connection.choosesMethod && (
          <ChoiceGroup
            label="Способ подключения"
            choices={[
              { value: 'browser', label: 'Вход в браузере' },
              { value: 'password', label: 'Пароль приложения' },
            ]}
            value={form.method}
            disabled={busy}
            onChange={(method) => choose(method === 'browser' ? { method, password: '' } : { method })}
          />
        )}
        {connection.placeMatters && (
          <ChoiceGroup
            label="Где подключить почту"
            choices={[
              { value: false, label: 'На всех устройствах' },
              { value: true, label: 'На этом ПК' },
            ]}
            value={form.onThisPc}
            disabled={busy}
            onChange={(onThisPc) => choose({ onThisPc })}
          />
        )}
        {onSyncSettings && (
          <button type="button" className="link-button" disabled={busy} onClick={onSyncSettings}>
            Войти в Velmora Sync для подключения на всех ПК
          </button>
        )}
        {waitsFor === 'pending' && <ProgressLine>Проверяем подключение на всех устройствах…</ProgressLine>}
        {waitsFor === 'unavailable' && (
          <InlineError>
            Velmora Sync сейчас недоступен. Приложение повторит проверку автоматически.
          </InlineError>
        )}
        {!waitsFor && (
          <ConnectionFields
            form={form}
            connection={connection}
            address={address}
            busy={busy}
            onChange={change}
            onChoose={choose}
          />
        )}
        {busy && signInName && <ProgressLine>Завершите вход в браузере.</ProgressLine>}
        {failure && (
          <InlineError>
            {failure}
            {connection.choosesMethod && signInName && (
              <> Чтобы подключить почту без браузера, выберите «Пароль приложения».</>
            )}
          </InlineError>
        )}
        <div className="modal-actions">
          <button type="button" className="button" disabled={busy && !signInName} onClick={cancel}>
            {busy && signInName ? 'Отменить вход' : 'Отмена'}
          </button>
          <button type="submit" className="button primary" disabled={busy || waitsFor !== undefined}>
            {busy ? <LoaderCircle className="spin" /> : <Plus />}
            {busy ? WAITING[way].label : submitLabel(connection)}
          </button>
        </div>
      </form>
    </Modal>
  );
}

function submitLabel({ way, signInName, waitsFor }: Connection): string {
  if (waitsFor || way === 'cloud' || way === 'managed') return 'Подключить на всех устройствах';
  return signInName ? `Войти через ${signInName}` : 'Подключить аккаунт';
}

type ProviderGridProps = {
  chosen: ConnectForm['provider'];
  disabled: boolean;
  onChoose: (provider: ConnectForm['provider']) => void;
};

function ProviderGrid({ chosen, disabled, onChoose }: ProviderGridProps) {
  return (
    <fieldset className="provider-grid" aria-label="Почтовый провайдер" disabled={disabled}>
      {PROVIDER_GRID.map(({ id, name, mark, color }) => (
        <button key={id} type="button" aria-pressed={id === chosen} onClick={() => onChoose(id)}>
          <span className="provider-mark" style={{ background: color }} aria-hidden="true">
            {mark}
          </span>
          {name}
          {id === chosen && <Check aria-hidden="true" />}
        </button>
      ))}
    </fieldset>
  );
}
