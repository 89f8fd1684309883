import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { type MailServers, signInPageName } from '../../shared/accounts/presets.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { LocalAccountDialogProps } from './account-dialog-props.ts';
import { IdentityFields, useIdentity } from './account-identity.tsx';
import { AllDevicesButton } from './all-devices-button.tsx';
import { DEFAULT_SERVERS, trimServerHosts } from './mail-servers.ts';
import { ImapSmtpServerFields } from './server-fields.tsx';

type Props = LocalAccountDialogProps & {
  /** Opens the sign-in in the browser. */
  browserSignIn: () => void;
};

/** The settings of a mailbox with a password: name, servers and a new password. */
export function PasswordAccountDialog(props: Props) {
  const { account, onSaved, onClose, onCloudSignIn, browserSignIn } = props;
  const signInName = signInPageName(account.provider);
  const identity = useIdentity(account);
  const saved: MailServers = {
    imap: account.imap ?? DEFAULT_SERVERS.imap,
    smtp: account.smtp ?? DEFAULT_SERVERS.smtp,
  };
  const [servers = saved, setServers] = useState<MailServers>();
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const { busy, failure, run } = useSingleAction();
  const connectionChanged = username.trim() !== '' || !sameServers(trimServerHosts(servers), saved);
  const needsCheck = connectionChanged || password !== '' || !identity.badgeChanged;

  const [save, saving] = needsCheck
    ? ['Проверить и сохранить', 'Проверяем подключение…']
    : ['Сохранить', 'Сохраняем…'];

  function submit(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      await requireDesktopBridge().updateAccount({
        id: account.id,
        displayName: identity.displayName,
        ...(username.trim() && { username: username.trim() }),
        password,
        ...trimServerHosts(servers),
        ...identity.badge,
      });
      setPassword('');
      await onSaved();
    });
  }

  return (
    <Modal inPlace title="Настройки почтового аккаунта" busy={busy} onClose={onClose}>
      <form className="account-form" onSubmit={submit}>
        <p className="note">{account.email}</p>
        <IdentityFields {...identity.fields} busy={busy} />
        <TextField
          label="Имя пользователя"
          maxLength={320}
          spellCheck={false}
          placeholder="Оставить текущее"
          value={username}
          disabled={busy}
          onChange={setUsername}
        />
        <TextField
          label={account.provider === 'custom' ? 'Пароль для почтовой программы' : 'Пароль приложения'}
          type="password"
          maxLength={4096}
          required={connectionChanged}
          placeholder={connectionChanged ? 'Введите пароль для новых настроек' : 'Оставить текущий'}
          value={password}
          disabled={busy}
          onChange={setPassword}
        />
        <ImapSmtpServerFields
          value={servers}
          onChange={setServers}
          busy={busy}
          savedSmtpPort={account.smtp !== undefined}
        />
        <AllDevicesButton disabled={busy} onClick={onCloudSignIn} />
        {signInName && (
          <button type="button" className="link-button" disabled={busy} onClick={browserSignIn}>
            Перейти на вход через {signInName}
          </button>
        )}
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons cancel="Назад" busy={busy} disabled={identity.displayName === ''} onCancel={onClose}>
          {busy && <LoaderCircle className="spin" />}
          {busy ? saving : save}
        </FormButtons>
      </form>
    </Modal>
  );
}

function sameServers(a: MailServers, b: MailServers): boolean {
  return (['imap', 'smtp'] as const).every(
    (kind) =>
      a[kind].host.toLowerCase() === b[kind].host.toLowerCase() &&
      a[kind].port === b[kind].port &&
      a[kind].secure === b[kind].secure,
  );
}
