import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { BrowserSignInProvider } from '../../shared/accounts/presets.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { AccountDialogProps } from './account-dialog-props.ts';

type Props = AccountDialogProps & { provider: BrowserSignInProvider };

/** The providers' instructions for creating an application password. */
const APP_PASSWORD_HELP_PAGES: Readonly<Record<BrowserSignInProvider, string>> = {
  gmail: 'https://support.google.com/accounts/answer/185833',
  yandex: 'https://yandex.ru/support/id/authorization/app-passwords.html',
};

/** Replaces the sign-in in the browser by an application password. */
export function AppPasswordDialog({ account, provider, onSaved, onClose }: Props) {
  const [password, setPassword] = useState('');
  const { busy, failure, setFailure, run } = useSingleAction();

  function submit(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      await requireDesktopBridge().useMailAppPassword({ accountId: account.id, password: password.trim() });
      setPassword('');
      await onSaved();
    });
  }

  async function showHelp() {
    try {
      await requireDesktopBridge().openExternal(APP_PASSWORD_HELP_PAGES[provider]);
    } catch (error) {
      setFailure(errorMessage(error));
    }
  }

  return (
    <Modal inPlace title="Перейти на пароль приложения" busy={busy} onClose={onClose}>
      <form className="account-form" onSubmit={submit}>
        <p className="note">{account.email}</p>
        <TextField
          label="Пароль приложения"
          hint="Создайте пароль приложения у почтового провайдера. Velmora Sync может перенести его на другой ПК в зашифрованной копии."
          type="password"
          required
          maxLength={4096}
          value={password}
          disabled={busy}
          onChange={setPassword}
        />
        <button type="button" className="link-button" onClick={showHelp}>
          Где создать пароль приложения
        </button>
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons cancel="Назад" busy={busy} disabled={password.trim() === ''} onCancel={onClose}>
          {busy && <LoaderCircle className="spin" />}
          {busy ? 'Проверяем подключение…' : 'Проверить и сохранить'}
        </FormButtons>
      </form>
    </Modal>
  );
}
