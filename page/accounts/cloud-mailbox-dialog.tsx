import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import {
  MAILBOX_APPEARANCE_CHANGED,
  type MailboxAppearance,
} from '../../shared/accounts/mailbox-appearance.ts';
import type { CloudMailCapabilities } from '../../shared/connected/capabilities.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { confirmStep } from '../kit/overlays/confirm.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { AccountDialogProps } from './account-dialog-props.ts';
import { IdentityFields } from './account-identity.tsx';
import { type CloudProvider, cloudProviderLabel } from './cloud-provider.ts';
import { connectionForm, type ReconnectFields, reconnectCall } from './cloud-reconnect.ts';
import { ReconnectForm } from './cloud-reconnect-form.tsx';
import { connectMailbox } from './connect-call.ts';
import { CLOUD_STATUS_LABELS } from './connection-status.ts';
import { useEditedAppearance } from './edited-appearance.ts';
import { accountManagedServers } from './mail-servers.ts';

type Props = AccountDialogProps & {
  provider: CloudProvider;
  /** Whether the sync service currently accepts such mailboxes. */
  isOffered: boolean;
  /** Whether the sync service knows the servers of the mailbox's domain. */
  approvedImap: boolean;
  capabilities: CloudMailCapabilities;
  /** Set while nobody is signed in to sync. */
  onSyncSettings: (() => void) | undefined;
};

type Action = 'connect' | 'disconnect' | 'appearance';

/** The settings of a mailbox that the sync service connects for all devices, or is about to. */
export function CloudMailboxDialog(props: Props) {
  const { account, provider, isOffered, onSyncSettings, onSaved, onClose } = props;
  const { id: accountId, email, cloudConnection } = account;
  const { edited, edit, patch, isChanged, base, own, reload } = useEditedAppearance(account);
  const [fields, setFields] = useState<ReconnectFields>({
    password: '',
    servers: accountManagedServers(account),
    login: {},
    ownServers: false,
  });
  const [opened, setOpened] = useState(false);
  const [action, setAction] = useState<Action>();
  const { busy, failure, setFailure, run } = useSingleAction();

  const isManaged = provider === 'custom';
  const form = connectionForm({ ...props, fields });
  const showsForm = form.canConnect && (cloudConnection?.status !== 'connected' || opened);
  /** With this form, Enter connects the mailbox. Otherwise it saves the name and the mark. */
  const takesPassword = isManaged && showsForm;
  const isConnected = cloudConnection !== undefined && cloudConnection.status !== 'disconnected';
  const waitsForBrowser = busy && action === 'connect' && !isManaged;

  function start(kind: Action, work: () => Promise<string | undefined>): void {
    void run(async () => {
      setAction(kind);
      await onSaved(await work());
    });
  }

  function connect() {
    if (form.needsPassword && fields.password === '') return;
    start('connect', async () => {
      await connectMailbox(reconnectCall(account, provider, fields, form));
      setFields({ ...fields, password: '' });
      return 'Ящик подключён на всех устройствах';
    });
  }

  async function disconnect() {
    const question = `Отключить ${email} на всех устройствах? Скачанные письма и локальные черновики сохранятся.`;
    if (!(await confirmStep(question, { confirm: 'Отключить', destructive: true }))) return;
    start('disconnect', async () => {
      await requireDesktopBridge().disconnectCloudMailbox({ accountId });
      return 'Ящик отключён на всех устройствах';
    });
  }

  function saveAppearance(appearance: MailboxAppearance) {
    start('appearance', async () => {
      await requireDesktopBridge().setMailboxAppearance({ accountId, appearance, base });
      return undefined;
    });
  }

  function loadAppearance() {
    void run(async () => {
      setAction('appearance');
      await reload();
    });
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    if (takesPassword) connect();
    else if (isConnected && isChanged) saveAppearance(patch);
  }

  /** While a sign-in waits in the browser, this button cancels it. The sign-in then reports its own end. */
  async function close() {
    if (!busy) return onClose();
    if (!waitsForBrowser) return;
    try {
      await requireDesktopBridge().cancelCloudMailboxAuth();
    } catch (error) {
      setFailure(errorMessage(error));
    }
  }

  const label = cloudProviderLabel(provider, form.mailbox);
  return (
    <Modal
      inPlace
      title={cloudConnection ? `Подключение ${label}` : 'Подключить на всех устройствах'}
      onClose={close}
    >
      <form className="account-form" onSubmit={submit}>
        <p className="note">
          {email}
          {cloudConnection && ` · ${CLOUD_STATUS_LABELS[cloudConnection.status]}`}
        </p>
        {isConnected && (
          <IdentityFields
            name={edited.name}
            setName={(name) => edit({ name })}
            mark={edited}
            setMark={edit}
            busy={busy}
          />
        )}
        {showsForm && (
          <ReconnectForm
            provider={provider}
            form={form}
            fields={fields}
            isReconnected={cloudConnection !== undefined}
            busy={busy}
            onChange={(changed) => setFields({ ...fields, ...changed })}
          />
        )}
        {!isOffered && (
          <InlineError>
            Подключение сейчас недоступно. Проверьте вход в Velmora Sync в разделе «Синхронизация и резервная
            копия».
          </InlineError>
        )}
        {onSyncSettings && (
          <button type="button" className="link-button" disabled={busy} onClick={onSyncSettings}>
            Войти в Velmora Sync для подключения на всех ПК
          </button>
        )}
        {isOffered && !form.canConnect && (
          <InlineError>
            Вход в Microsoft 365 на всех устройствах пока недоступен на сервере Velmora Sync.
          </InlineError>
        )}
        {form.canConnect && !showsForm && (
          <button
            type="button"
            className="link-button"
            disabled={busy}
            onClick={isManaged ? () => setOpened(true) : connect}
          >
            Переподключить ящик
          </button>
        )}
        {isOffered && isConnected && (
          <button type="button" className="link-button danger" disabled={busy} onClick={disconnect}>
            Отключить ящик везде
          </button>
        )}
        {busy && action && <ProgressLine>{progress(action, isManaged)}</ProgressLine>}
        {failure && <InlineError>{failure}</InlineError>}
        {failure === MAILBOX_APPEARANCE_CHANGED && (
          <button type="button" className="link-button" onClick={loadAppearance}>
            Загрузить сохранённое оформление
          </button>
        )}
        <div className="modal-actions">
          <button type="button" className="button" disabled={busy && !waitsForBrowser} onClick={close}>
            {waitsForBrowser ? 'Отменить вход' : 'Назад'}
          </button>
          {isConnected && isChanged && (
            <button
              type={takesPassword ? 'button' : 'submit'}
              className={showsForm ? 'button' : 'button primary'}
              disabled={busy || edited.name.trim() === ''}
              onClick={takesPassword ? () => saveAppearance(patch) : undefined}
            >
              Сохранить оформление
            </button>
          )}
          {isConnected && !isChanged && Object.keys(own).length > 0 && (
            <button
              type="button"
              className={showsForm ? 'button' : 'button primary'}
              disabled={busy}
              onClick={() => saveAppearance(own)}
            >
              Синхронизировать оформление
            </button>
          )}
          {showsForm && (
            <button
              type={isManaged ? 'submit' : 'button'}
              className="button primary"
              disabled={busy || (form.needsPassword && fields.password === '')}
              onClick={isManaged ? undefined : connect}
            >
              {busy && action === 'connect' && <LoaderCircle className="spin" />}
              {cloudConnection ? 'Подключить снова' : 'Подключить на всех устройствах'}
            </button>
          )}
        </div>
      </form>
    </Modal>
  );
}

function progress(action: Action, isManaged: boolean): string {
  if (action === 'disconnect') return 'Отключаем ящик…';
  if (action === 'appearance') return 'Сохраняем настройки…';
  return isManaged ? 'Проверяем подключение…' : 'Завершите вход в браузере.';
}
