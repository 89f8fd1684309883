/*
 * A small form with two stages: it takes an address and requests the recovery letter, then shows a
 * notice in place of the field. The address belongs to the caller, while the sent flag lives here
 * and so starts again with each mount.
 */
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { focusField } from '../kit/hands/focus.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import type { SyncControl } from './sync-control.tsx';
import { SyncEmailField } from './sync-email-field.tsx';

type Props = {
  control: SyncControl;
  email: string;
  /**
   * When set, the address can be seen but not edited, and the way back is labelled as leading to
   * the account instead of the sign-in form.
   */
  signedIn: boolean;
  onEmail: (email: string) => void;
  onBack: () => void;
};

/** Asks the service to send a link for setting a new password. */
export function PasswordRecovery({ control, email, signedIn, onEmail, onBack }: Props) {
  const [sent, setSent] = useState(false);
  const { busy } = control;
  const titleId = useId();

  function submit(event: FormEvent) {
    event.preventDefault();
    // One mounted form sends one successful request; going back and opening it anew allows
    // another.
    if (sent) return;
    // Uses take, not change, because asking for a letter alters no accounts or settings. If the
    // request throws, setSent is skipped and the address stays ready for another try.
    void control.take('recovery', async () => {
      await requireDesktopBridge().requestSyncPasswordRecovery({ email: email.trim() });
      setSent(true);
    });
  }

  return (
    <form className="sync-form" aria-labelledby={titleId} onSubmit={submit}>
      <h4 id={titleId}>Восстановление пароля</h4>
      {sent ? (
        <p role="status">
          Если для этого адреса доступно восстановление, письмо со ссылкой появится во входящих. Проверьте
          также папку «Спам».
        </p>
      ) : (
        <SyncEmailField
          ref={focusField}
          value={email}
          disabled={busy}
          readOnly={signedIn}
          onChange={onEmail}
        />
      )}
      <div className="buttons">
        {!sent && (
          <button type="submit" className="button primary" disabled={busy}>
            {control.step === 'recovery' && <LoaderCircle className="spin" />}
            Отправить ссылку
          </button>
        )}
        <button type="button" className="button" disabled={busy} onClick={onBack}>
          {signedIn ? 'Вернуться к аккаунту' : 'Вернуться ко входу'}
        </button>
      </div>
    </form>
  );
}
