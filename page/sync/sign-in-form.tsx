/*
 * A form that signs in to the sync account or creates one, with a single submit path whose mode
 * tells the bridge which is meant. Choosing registration first tries to open a page in the
 * browser, and the form switches to its own registration mode only if that isn't available. The
 * address is held by the caller and outlives this form; the password is held here and cleared
 * after each attempt.
 */
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { ChoiceGroup } from '../kit/controls/choice-group.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import type { SyncControl } from './sync-control.tsx';
import { SyncEmailField } from './sync-email-field.tsx';

/**
 * Serves both the field's limit and its placeholder, and applies to new accounts only. Signing in
 * sets no minimum, so a shorter password is still sent and judged by the service.
 */
const PASSWORD_MIN = 12;

type Props = {
  control: SyncControl;
  email: string;
  onEmail: (email: string) => void;
  onForgotten: () => void;
};

export function SignInForm({ control, email, onEmail, onForgotten }: Props) {
  const { workspace, view } = useWorkspace();
  const [mode, setMode] = useState<'login' | 'register'>('login');
  const [password, setPassword] = useState('');
  const { busy, step } = control;
  const registers = mode === 'register';

  async function submit(event: FormEvent) {
    event.preventDefault();
    // Uses change, because signing in may alter accounts and settings, which then have to be read
    // again.
    await control.change('auth', async () => {
      await requireDesktopBridge().syncAuth({ mode, email: email.trim(), password });
      workspace.showToast(registers ? 'Аккаунт синхронизации создан' : 'Вход в аккаунт выполнен');
    });
    // Runs after a refused attempt as well, so the user retypes the password while the address
    // stays.
    setPassword('');
  }

  /** The account is created here only if the service has no registration page of its own. */
  async function register() {
    // Outside the desktop view no page is requested; the form changes mode at once and keeps what
    // was typed.
    if (!view.desktop) return setMode('register');
    await control.take('registration', async () => {
      const opened = await requireDesktopBridge().openSyncWebRegistration();
      // With true, the account is being made in the browser, so the form stays ready for signing
      // in afterwards. With false, it asks for a new password here. If the call throws, the mode
      // is left as it was.
      setMode(opened ? 'login' : 'register');
      if (opened) workspace.showToast('Форма регистрации открыта в браузере');
    });
    // Keeps a password typed for signing in from being carried over into the field for a new one.
    setPassword('');
  }

  return (
    <form className="sync-form" onSubmit={submit}>
      <ChoiceGroup
        label="Вход или регистрация"
        value={mode}
        disabled={busy}
        choices={[
          { value: 'login', label: 'Войти' },
          {
            value: 'register',
            label: (
              <>
                {step === 'registration' && <LoaderCircle className="spin" />}
                Создать аккаунт
              </>
            ),
          },
        ]}
        onChange={(wanted) => (wanted === 'login' ? setMode('login') : register())}
      />
      <SyncEmailField value={email} disabled={busy} onChange={onEmail} />
      <TextField
        label="Пароль аккаунта"
        type="password"
        required
        value={password}
        disabled={busy}
        onChange={setPassword}
        {...(registers
          ? {
              autoComplete: 'new-password',
              minLength: PASSWORD_MIN,
              placeholder: `Не менее ${PASSWORD_MIN} символов`,
            }
          : { autoComplete: 'current-password', placeholder: 'Пароль от аккаунта приложения' })}
      />
      <div className="buttons">
        <button type="submit" className="button primary" disabled={busy}>
          {step === 'auth' && <LoaderCircle className="spin" />}
          {registers ? 'Создать аккаунт' : 'Войти в аккаунт'}
        </button>
        {!registers && (
          <button type="button" className="link-button" disabled={control.disabled} onClick={onForgotten}>
            Забыли пароль?
          </button>
        )}
      </div>
    </form>
  );
}
