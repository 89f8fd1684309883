/*
 * Lets the user pick a mail account and one of its folders for a contact's new mail. The parent
 * holds the choice: each change reports a whole `FolderChoice`, and a change of account clears the
 * path, since a path belongs to one account. The folder select loads the list for the selected
 * account itself.
 */
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import { takesMail } from '../../shared/mail/folder.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useLoaded } from '../kit/state/loaded.ts';
import type { FolderChoice } from './contact-folder-rule.ts';

type Props = {
  accounts: readonly PublicMailAccount[];
  value: FolderChoice;
  onChange: (value: FolderChoice) => void;
  disabled: boolean;
};

/** Chooses the folder for new mail of a contact. */
export function ContactFolderRouting({ accounts, value, onChange, disabled }: Props) {
  // An account that is no longer in the list gives an empty string, which shows the prompt and
  // loads no folders.
  const selected = accounts.find(({ id }) => id === value.accountId)?.id ?? '';
  return (
    <div className="field-columns contact-folder">
      <label className="field">
        Почтовый аккаунт
        <select
          value={selected}
          disabled={disabled}
          onChange={({ target }) => onChange({ accountId: target.value, path: '' })}
        >
          {selected === '' && <option value="">Выберите аккаунт</option>}
          {accounts.map(({ id, email }) => (
            <option key={id} value={id}>
              {email}
            </option>
          ))}
        </select>
      </label>
      <FolderSelect
        key={selected}
        accountId={selected}
        path={value.path}
        onChange={(path) => onChange({ accountId: selected, path })}
        disabled={disabled}
      />
    </div>
  );
}

type FolderProps = { accountId: string; path: string; onChange: (path: string) => void; disabled: boolean };

/**
 * The parent sets the account as its key, so another account mounts it anew. The folders and the
 * failure of the former account can't linger under the new one.
 */
function FolderSelect({ accountId, path, onChange, disabled }: FolderProps) {
  const {
    value: folders,
    failure,
    reload,
  } = useLoaded(async () =>
    accountId ? (await requireDesktopBridge().listFolders(accountId)).filter(takesMail) : undefined,
  );
  // A stored path may be missing from the list, for example while it loads. It is then added as a
  // disabled option, because the select would otherwise have no option for its value.
  const isKnown = folders?.some((folder) => folder.path === path) ?? false;
  // With neither a path nor folders there is nothing to choose, so the select is disabled. With a
  // path it stays usable even if loading failed, so that the user can still remove the link to the
  // folder.
  return (
    <>
      <label className="field">
        Папка для входящих писем
        <select
          value={path}
          disabled={disabled || (path === '' && !folders?.length)}
          onChange={({ target }) => onChange(target.value)}
        >
          <option value="">Без привязки</option>
          {path && !isKnown && (
            <option value={path} disabled>
              {path}
            </option>
          )}
          {folders?.map((folder) => (
            <option key={folder.path} value={folder.path}>
              {folder.path}
            </option>
          ))}
        </select>
      </label>
      <div className="contact-folder-notes">
        {accountId && !folders && failure === undefined && (
          <p className="note" role="status">
            Загружаем папки…
          </p>
        )}
        {failure !== undefined && (
          <InlineError>
            {errorMessage(failure)}{' '}
            <button type="button" className="link-button" disabled={disabled} onClick={reload}>
              Повторить
            </button>
          </InlineError>
        )}
        {folders && path && !isKnown && (
          <InlineError>Эта папка недоступна. Выберите другую папку или снимите привязку.</InlineError>
        )}
        {folders?.length === 0 && !path && (
          <p className="note">В этом аккаунте пока нет папок для переноса.</p>
        )}
        <p className="note">
          Новые письма от контакта будут попадать в выбранную папку, если к ним не подошло другое правило.
        </p>
      </div>
    </>
  );
}
