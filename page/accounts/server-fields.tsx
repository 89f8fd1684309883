import { useState, type WheelEvent } from 'react';
import type { PersonalImapServers } from '../../shared/accounts/account.ts';
import type { MailServers } from '../../shared/accounts/presets.ts';
import { ChoiceGroup } from '../kit/controls/choice-group.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import type { LoginOptions } from './mail-servers.ts';

type ServerFieldsProps = {
  value: MailServers;
  onChange: (value: MailServers) => void;
  busy: boolean;
  /** Set for a stored port, which a change of the encryption must not replace. */
  savedSmtpPort?: boolean;
};

const PORT = {
  type: 'number',
  min: 1,
  max: 65535,
  required: true,
  // Scrolling over a focused number field would change the port.
  onWheel: ({ currentTarget }: WheelEvent<HTMLElement>) => currentTarget.blur(),
} as const;
const HOST = { required: true, maxLength: 253, spellCheck: false } as const;

const defaultPort = (secure: boolean) => (secure ? 465 : 587);

export function ImapSmtpServerFields(props: ServerFieldsProps) {
  const { value, onChange, busy, savedSmtpPort = false } = props;
  const { imap, smtp } = value;
  const [portChosen, setPortChosen] = useState(savedSmtpPort);

  function changePort(port: number) {
    if (!Number.isNaN(port)) setPortChosen(true);
    const secure = port === 465 || (port !== 587 && smtp.secure);
    onChange({ imap, smtp: { ...smtp, port, secure } });
  }

  function changeEncryption(secure: boolean) {
    const untouched = !smtp.port || (!portChosen && smtp.port === defaultPort(smtp.secure));
    onChange({ imap, smtp: { ...smtp, secure, port: untouched ? defaultPort(secure) : smtp.port } });
  }

  return (
    <fieldset className="server-fields" disabled={busy}>
      <TextField
        label="IMAP-сервер"
        {...HOST}
        placeholder="imap.example.com"
        value={imap.host}
        onChange={(host) => onChange({ imap: { ...imap, host }, smtp })}
      />
      <label className="field">
        Порт IMAP (TLS)
        <input
          {...PORT}
          value={imap.port || ''}
          onChange={({ target }) => onChange({ imap: { ...imap, port: target.valueAsNumber }, smtp })}
        />
      </label>
      <TextField
        label="SMTP-сервер"
        {...HOST}
        placeholder="smtp.example.com"
        value={smtp.host}
        onChange={(host) => onChange({ imap, smtp: { ...smtp, host } })}
      />
      <label className="field">
        Порт SMTP
        <input
          {...PORT}
          value={smtp.port || ''}
          onChange={({ target }) => changePort(target.valueAsNumber)}
        />
      </label>
      <label className="field whole-row">
        Шифрование SMTP
        <select
          value={smtp.secure ? 'tls' : 'starttls'}
          onChange={({ target }) => changeEncryption(target.value === 'tls')}
        >
          <option value="tls">TLS</option>
          <option value="starttls">Обязательный STARTTLS</option>
        </select>
        {smtp.port === 587 && smtp.secure && <small>Для порта 587 обычно используется STARTTLS.</small>}
      </label>
    </fieldset>
  );
}

type ManagedServerFieldsProps = {
  value: PersonalImapServers;
  onChange: (value: PersonalImapServers) => void;
  busy: boolean;
};

/** Server fields for the sync service, which accepts only the usual ports. */
export function ManagedServerFields({ value, onChange, busy }: ManagedServerFieldsProps) {
  return (
    <fieldset className="server-fields" disabled={busy}>
      <label className="field whole-row">
        IMAP-сервер (TLS, порт 993)
        <input
          {...HOST}
          placeholder="imap.example.com"
          value={value.imapHost}
          onChange={({ target }) => onChange({ ...value, imapHost: target.value })}
        />
      </label>
      <TextField
        label="SMTP-сервер"
        {...HOST}
        placeholder="smtp.example.com"
        value={value.smtpHost}
        onChange={(smtpHost) => onChange({ ...value, smtpHost })}
      />
      <label className="field">
        Порт SMTP
        <select
          value={value.smtpPort}
          onChange={({ target }) => onChange({ ...value, smtpPort: target.value === '587' ? 587 : 465 })}
        >
          <option value={465}>465 (TLS)</option>
          <option value={587}>587 (STARTTLS)</option>
        </select>
      </label>
      <p className="note whole-row">Для входа используется полный почтовый адрес.</p>
    </fieldset>
  );
}

type ServerModeToggleProps = { personal: boolean; onChange: (personal: boolean) => void; busy: boolean };

export function ServerModeToggle({ personal, onChange, busy }: ServerModeToggleProps) {
  return (
    <ChoiceGroup
      label="Серверы почты"
      choices={[
        { value: false, label: 'Серверы домена' },
        { value: true, label: 'Указать свои серверы' },
      ]}
      value={personal}
      disabled={busy}
      onChange={onChange}
    />
  );
}

type ImapLoginOptionsProps = {
  value: LoginOptions;
  onChange: (value: LoginOptions) => void;
  disabled: boolean;
  /** Set for a mailbox that already has logins. Empty fields keep them. */
  reconnect?: boolean;
};

export function ImapLoginOptions({ value, onChange, disabled, reconnect = false }: ImapLoginOptionsProps) {
  const login = { maxLength: 320, spellCheck: false, disabled } as const;
  return (
    <details className="login-options">
      <summary>Дополнительные настройки</summary>
      <p className="note">
        {reconnect
          ? 'При обновлении пароля оставьте поля пустыми, чтобы сохранить действующие логины.'
          : 'Обычно используется адрес ящика. Заполните поле, если почтовый сервис выдал отдельный логин.'}
      </p>
      <TextField
        label="Логин IMAP (необязательно)"
        {...login}
        value={value.imapUsername ?? ''}
        onChange={(imapUsername) => onChange({ ...value, imapUsername })}
      />
      <TextField
        label="Логин SMTP (необязательно)"
        {...login}
        value={value.smtpUsername ?? ''}
        onChange={(smtpUsername) => onChange({ ...value, smtpUsername })}
      />
    </details>
  );
}
