/*
 * Provides the inputs for a Microsoft mailbox: a select for its type, and a group of fields for
 * the user's own application that contains the same select. Both are controlled and keep no state,
 * so the caller has to store each reported value and pass it back.
 */
import type { MicrosoftConfiguration } from '../../shared/accounts/account.ts';
import { TextField } from '../kit/controls/text-field.tsx';
import { HelpNote } from './help-note.tsx';

type MailboxType = MicrosoftConfiguration['mailbox'];
type TypeProps = { value: MailboxType; onChange: (value: MailboxType) => void; busy: boolean };

/**
 * The DOM gives the chosen value as a plain string. Comparing it with "work" narrows it to the two
 * allowed types, and anything else counts as personal.
 */
export function MicrosoftAccountTypeSelect({ value, onChange, busy }: TypeProps) {
  return (
    <label className="field">
      Тип почтового аккаунта
      <select
        value={value}
        disabled={busy}
        onChange={({ target }) => onChange(target.value === 'work' ? 'work' : 'personal')}
      >
        <option value="personal">Личный Outlook.com</option>
        <option value="work">Рабочий Microsoft 365</option>
      </select>
    </label>
  );
}

/**
 * `onChange` gets the complete configuration, not just the edited member. Typing "app" as the
 * client ID with the type "work" reports "app" together with the unchanged tenant and "work".
 */
type AppProps = {
  value: MicrosoftConfiguration;
  onChange: (value: MicrosoftConfiguration) => void;
  busy: boolean;
};

/** The Microsoft application that the user has registered for signing in. */
export function MicrosoftAppFields({ value, onChange, busy }: AppProps) {
  // Shared by both ID fields. Only the client ID is required, because an empty tenant is a valid
  // answer.
  const identifier = { maxLength: 36, spellCheck: false, disabled: busy } as const;
  return (
    <>
      <div className="field-pair">
        <TextField
          label="Application (client) ID"
          {...identifier}
          required
          placeholder="Идентификатор приложения Entra"
          value={value.clientId}
          onChange={(clientId) => onChange({ ...value, clientId })}
        />
        <MicrosoftAccountTypeSelect
          value={value.mailbox}
          busy={busy}
          onChange={(mailbox) => onChange({ ...value, mailbox })}
        />
      </div>
      <TextField
        label="Directory (tenant) ID"
        hint="Для приложения с личными и рабочими аккаунтами оставьте поле пустым."
        {...identifier}
        placeholder="Для приложения одного каталога"
        value={value.tenant}
        onChange={(tenant) => onChange({ ...value, tenant })}
      />
      <HelpNote title="Вход в браузере">
        Используйте ID зарегистрированного публичного приложения Microsoft Entra. После входа Velmora проверит
        доступ по IMAP и SMTP.
      </HelpNote>
    </>
  );
}
