/*
 * Renders the part of the connect form that depends on the `Connection` derived from it. The way
 * of connecting picks the fields: none for a local browser sign-in, a name and a note for the sync
 * service's browser sign-in, and address, servers and password as needed for the rest. Nothing is
 * kept in state here. Each edit goes up as a partial form, through `onChange` for plain values or
 * `onChoose` where the kind of mailbox may change, and returns as new props.
 */
import { type FocusEvent, type RefObject, useEffect } from 'react';
import { TextField } from '../kit/controls/text-field.tsx';
import type { CloudProvider } from './cloud-provider.ts';
import { type ConnectForm, type Connection, withOwnProvider } from './connection.ts';
import { CloudMailboxNote, HelpNote } from './help-note.tsx';
import { MicrosoftAccountTypeSelect, MicrosoftAppFields } from './microsoft-fields.tsx';
import {
  ImapLoginOptions,
  ImapSmtpServerFields,
  ManagedServerFields,
  ServerModeToggle,
} from './server-fields.tsx';

type Props = {
  form: ConnectForm;
  /**
   * Must be derived from this same `form` with `connectionOf`. Otherwise the fields on screen
   * would not be the ones that `connectCall` sends.
   */
  connection: Connection;
  /** The field of the address, if it is shown. */
  address: RefObject<HTMLInputElement | null>;
  busy: boolean;
  /**
   * Nested values such as `servers` or `microsoft` are handed over whole, because `Partial` makes
   * only the top level optional.
   */
  onChange: (fields: Partial<ConnectForm>) => void;
  /** Called for changes that lead to another kind of mailbox. */
  onChoose: (fields: Partial<ConnectForm>) => void;
};

/** The fields for this kind of mailbox. There are none if everything happens in the browser. */
export function ConnectionFields(props: Props) {
  const { form, connection, busy, onChange, onChoose } = props;
  // `ownServers` here is the derived answer, while `form.ownServers` is just the position of the
  // toggle. For a custom domain that the service doesn't know, with personal IMAP allowed, the
  // derived one is true although the toggle is hidden and off.
  const { way, ownServers, preset } = connection;
  // For this way `connectCall` passes on nothing but the provider, so a typed name or address
  // would be lost.
  if (way === 'browser') return null;
  if (way === 'cloud') {
    // The cast holds because `connectionOf` answers "cloud" only for a provider that the sync
    // service listed.
    const provider = form.provider as CloudProvider;
    return (
      <>
        {connection.choosesMailboxType && (
          <MicrosoftAccountTypeSelect
            value={form.microsoft.mailbox}
            busy={busy}
            onChange={(mailbox) => onChoose({ microsoft: { ...form.microsoft, mailbox } })}
          />
        )}
        <NameField {...props} placeholder="Например, личная почта" />
        <CloudMailboxNote
          provider={provider}
          mailbox={connection.choosesMailboxType ? form.microsoft.mailbox : undefined}
        />
      </>
    );
  }
  // Three ways are left: "managed", "microsoft" and "password". A preset hides the server fields
  // in each of them, because its servers are already known.
  return (
    <>
      <div className="field-pair">
        <AddressField {...props} />
        <NameField {...props} placeholder="Например, рабочая почта" />
      </div>
      {way === 'microsoft' && (
        <MicrosoftAppFields
          value={form.microsoft}
          busy={busy}
          onChange={(microsoft) => onChange({ microsoft })}
        />
      )}
      {way === 'password' && !preset && (
        <>
          <TextField
            label="Имя пользователя"
            value={form.username}
            maxLength={320}
            spellCheck={false}
            placeholder="Обычно совпадает с почтовым адресом"
            disabled={busy}
            onChange={(username) => onChange({ username })}
          />
          <ImapSmtpServerFields
            value={form.servers}
            busy={busy}
            onChange={(servers) => onChange({ servers })}
          />
        </>
      )}
      {connection.choosesServers && (
        <ServerModeToggle
          personal={form.ownServers}
          busy={busy}
          onChange={(chosen) => onChange({ ownServers: chosen })}
        />
      )}
      {ownServers && !preset && (
        <ManagedServerFields
          value={form.managedServers}
          busy={busy}
          onChange={(managedServers) => onChange({ managedServers })}
        />
      )}
      {way !== 'microsoft' && <PasswordFields {...props} />}
    </>
  );
}

function AddressField({ form, address, busy, onChange, onChoose }: Props) {
  // Runs when the address loses focus, not on each key, so that a half-typed domain doesn't switch
  // the provider.
  function matchProvider({ relatedTarget }: FocusEvent) {
    // New fields would move the button away while it is being pressed.
    if (relatedTarget instanceof HTMLButtonElement) return;
    const matched = withOwnProvider(form);
    // `withOwnProvider` returns the same object if the provider stays, so comparing references is
    // enough. A copy would count as a new choice on every blur.
    if (matched !== form) onChoose(matched);
  }
  // Focuses the first field as soon as it is shown.
  useEffect(() => address.current?.focus(), [address]);
  return (
    <TextField
      label="Почтовый адрес"
      ref={address}
      type="email"
      required
      autoComplete="username"
      placeholder="name@example.com"
      value={form.email}
      disabled={busy}
      onChange={(email) => onChange({ email })}
      onBlur={matchProvider}
    />
  );
}

/**
 * The name may stay empty: `connectCall` then omits it for the sync service and uses the part of
 * the address before "@" on this computer.
 */
function NameField({ form, busy, onChange, placeholder }: Props & { placeholder: string }) {
  return (
    <TextField
      label="Название аккаунта"
      maxLength={80}
      placeholder={placeholder}
      value={form.displayName}
      disabled={busy}
      onChange={(displayName) => onChange({ displayName })}
    />
  );
}

function PasswordFields(props: Props) {
  const { form, connection, busy, onChange } = props;
  return (
    <>
      <TextField
        label={connection.preset ? 'Пароль приложения' : 'Пароль для почтовой программы'}
        type="password"
        required
        autoComplete="new-password"
        value={form.password}
        disabled={busy}
        onChange={(password) => onChange({ password })}
      />
      {connection.ownServers && (
        <ImapLoginOptions
          value={form.loginOptions}
          disabled={busy}
          onChange={(loginOptions) => onChange({ loginOptions })}
        />
      )}
      <PasswordNote {...props} />
    </>
  );
}

/**
 * The preset is checked first, so a known provider gets the advice about application passwords
 * even when the sync service connects it.
 */
function PasswordNote({ connection }: Props) {
  if (connection.preset) {
    return (
      <HelpNote title="Используйте пароль приложения">
        Создайте его в настройках безопасности почтового аккаунта.
      </HelpNote>
    );
  }
  if (connection.way === 'managed') return <CloudMailboxNote provider="custom" />;
  return (
    <HelpNote title="Подключение рабочей почты">
      Укажите параметры серверов и способ входа, выданные администратором.
    </HelpNote>
  );
}
