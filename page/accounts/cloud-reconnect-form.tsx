import { TextField } from '../kit/controls/text-field.tsx';
import { focusField } from '../kit/hands/focus.ts';
import type { CloudProvider } from './cloud-provider.ts';
import type { ConnectionForm, ReconnectFields } from './cloud-reconnect.ts';
import { CloudMailboxNote } from './help-note.tsx';
import { ImapLoginOptions, ManagedServerFields, ServerModeToggle } from './server-fields.tsx';

type Props = {
  provider: CloudProvider;
  form: ConnectionForm;
  fields: ReconnectFields;
  isReconnected: boolean;
  busy: boolean;
  onChange: (fields: Partial<ReconnectFields>) => void;
};

/** The fields that the sync service needs to sign in to a stored mailbox. */
export function ReconnectForm({ provider, form, fields, isReconnected, busy, onChange }: Props) {
  return (
    <>
      <CloudMailboxNote provider={provider} mailbox={form.mailbox} />
      {form.choosesServers && (
        <ServerModeToggle
          personal={fields.ownServers}
          busy={busy}
          onChange={(ownServers) => onChange({ ownServers })}
        />
      )}
      {form.sendsServers && !form.hasPreset && (
        <ManagedServerFields
          value={fields.servers}
          busy={busy}
          onChange={(servers) => onChange({ servers })}
        />
      )}
      {provider === 'custom' && (
        <TextField
          ref={focusField}
          label="Пароль для почтовой программы"
          type="password"
          maxLength={4096}
          required={form.needsPassword}
          placeholder={form.needsPassword ? undefined : 'Использовать сохранённый пароль'}
          value={fields.password}
          disabled={busy}
          onChange={(password) => onChange({ password })}
        />
      )}
      {form.sendsServers && (
        <ImapLoginOptions
          value={fields.login}
          disabled={busy}
          reconnect={isReconnected}
          onChange={(login) => onChange({ login })}
        />
      )}
    </>
  );
}
