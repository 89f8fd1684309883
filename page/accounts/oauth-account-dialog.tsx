/*
 * Shows the settings of a mailbox that signs in through the browser and runs that sign-in. The
 * `microsoft` state is set only if the provider has no browser sign-in of its own, and it decides
 * the fields, the title, the call to connect and the call to cancel. Signing in and saving the
 * name or mark share one `run`, whose `busy` locks the form. `signingIn` tells the two apart, so
 * that only a waiting sign-in can be cancelled.
 */
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, type MouseEvent, useState } from 'react';
import type { Badge } from '../../shared/accounts/badge.ts';
import { hasBrowserSignIn, signInPageName } from '../../shared/accounts/presets.ts';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { LocalAccountDialogProps } from './account-dialog-props.ts';
import { IdentityFields, useIdentity } from './account-identity.tsx';
import { AllDevicesButton } from './all-devices-button.tsx';
import { AppPasswordDialog } from './app-password-dialog.tsx';
import { MicrosoftAppFields } from './microsoft-fields.tsx';
import { MICROSOFT_DEFAULTS } from './provider-presets.ts';

type Props = LocalAccountDialogProps & {
  /** Set while the user is replacing the browser by an application password. */
  choosesPassword: boolean;
  /**
   * The choice is kept by the caller. This dialog only reports it and shows the password dialog in
   * its place.
   */
  setChoosesPassword: (chooses: boolean) => void;
};

/** The settings of a mailbox that signs in through the browser. */
export function OAuthAccountDialog(props: Props) {
  const { account, onSaved, onClose, onCloudSignIn, choosesPassword, setChoosesPassword } = props;
  const identity = useIdentity(account);
  const provider = hasBrowserSignIn(account.provider) ? account.provider : undefined;
  const signInName = signInPageName(account.provider);
  // The stored configuration is read on the first render only, so a later update of the account
  // doesn't overwrite what the user is typing.
  const [microsoft, setMicrosoft] = useState(provider ? undefined : (account.oauth ?? MICROSOFT_DEFAULTS));
  /** The mailbox is changing from a password to the browser. Its name and mark stay. */
  const isSwitching = provider !== undefined && !account.authType;
  const [signingIn, setSigningIn] = useState(false);
  const { busy, failure, setFailure, run } = useSingleAction();
  const { displayName, badge, badgeChanged, nameChanged } = identity;
  // The name is included only if it was edited, so saving a mark alone doesn't write the name as
  // well.
  const change = { id: account.id, ...(nameChanged && { displayName }), ...badge };

  function signIn(event: FormEvent) {
    event.preventDefault();
    void run(async () => {
      setSigningIn(true);
      try {
        const bridge = requireDesktopBridge();
        // `connectMicrosoft` takes the name and mark along with the sign-in. The other call takes
        // just the id, so changes need an update of their own.
        if (microsoft) {
          const { clientId, tenant, mailbox } = microsoft;
          const { id, email } = account;
          await bridge.connectMicrosoft({ id, email, displayName, clientId, tenant, mailbox, ...badge });
        } else {
          // Comes before the update: if the sign-in fails, the error skips the next line and the
          // name and mark stay as they were.
          await bridge.accountReconnectMailOAuth(account.id);
          if (nameChanged || badgeChanged) await bridge.updateAccount(change);
        }
      } finally {
        // Needed after a failure too, or the dialog would go on offering to cancel a sign-in that
        // has ended.
        setSigningIn(false);
      }
      // Reached only on success, because an error leaves the action before this line.
      await onSaved();
    });
  }

  /** Enter in a field presses the first submit button, so it must save the name. */
  function saveIdentity(event: MouseEvent) {
    // Stops the click from submitting the form, which would start `signIn` as well. It also skips
    // the check of required fields, so a mark can be saved while the client ID is empty.
    event.preventDefault();
    void run(async () => {
      await requireDesktopBridge().updateAccount(change);
      await onSaved();
    });
  }

  /** While a sign-in waits in the browser, this button cancels it. The sign-in then reports its own end. */
  async function close() {
    if (!busy) return onClose();
    // A save is running and can't be cancelled, so the request to close is ignored. The button is
    // disabled then, but the modal calls this function too.
    if (!signingIn) return;
    try {
      const bridge = requireDesktopBridge();
      // Each kind of sign-in has its own cancel call. The dialog stays open afterwards, and a
      // second press closes it once nothing is running.
      await (microsoft ? bridge.cancelMicrosoftAuth() : bridge.accountCancelMailOAuth());
    } catch (error) {
      // This call runs outside `run`, so its error has to be shown by hand.
      setFailure(errorMessage(error));
    }
  }

  const [title, waitingLabel] = microsoft
    ? ['Подключение Microsoft', 'Подключаем Microsoft…']
    : [isSwitching ? `Вход через ${signInName}` : 'Настройки почтового аккаунта', 'Ожидаем входа…'];

  // Stands below all hooks, because React needs the same hooks on every render. The edits made
  // here survive, as this component stays mounted behind the password dialog.
  if (choosesPassword && provider) {
    return (
      <AppPasswordDialog
        account={account}
        provider={provider}
        onSaved={onSaved}
        onClose={() => setChoosesPassword(false)}
      />
    );
  }
  // The save button comes before the sign-in button, so Enter presses it whenever it is shown.
  // With a Microsoft application a changed name alone doesn't show it, and the name is sent with
  // the sign-in. An empty name blocks both buttons.
  return (
    <Modal inPlace title={title} onClose={close}>
      <form className="account-form" onSubmit={signIn}>
        <p className="note">
          {account.email}
          {account.authRequired && ' · Требуется повторный вход'}
        </p>
        {!isSwitching && <IdentityFields {...identity.fields} busy={busy} />}
        {provider && !isSwitching && (
          <button
            type="button"
            className="link-button"
            disabled={busy}
            onClick={() => setChoosesPassword(true)}
          >
            Перейти на пароль приложения
          </button>
        )}
        <AllDevicesButton disabled={busy} onClick={onCloudSignIn} />
        {microsoft && (
          <MicrosoftAppFields
            value={microsoft}
            onChange={(value) => setMicrosoft({ ...microsoft, ...value })}
            busy={busy}
          />
        )}
        {signingIn && <ProgressLine>Завершите вход в браузере.</ProgressLine>}
        {failure && <InlineError>{failure}</InlineError>}
        <div className="modal-actions">
          <button type="button" className="button" disabled={busy && !signingIn} onClick={close}>
            {signingIn ? 'Отменить вход' : 'Назад'}
          </button>
          {(badgeChanged || (nameChanged && !microsoft)) && (
            <button
              type="submit"
              className="button"
              disabled={busy || displayName === ''}
              onClick={saveIdentity}
            >
              {busy && !signingIn ? 'Сохраняем…' : saveLabel(badge)}
            </button>
          )}
          <button type="submit" className="button primary" disabled={busy || displayName === ''}>
            {signingIn && <LoaderCircle className="spin" />}
            {signingIn ? waitingLabel : `Войти через ${signInName}`}
          </button>
        </div>
      </form>
    </Modal>
  );
}

/**
 * Names the most telling change: a colour wins over an emoji, and the name is left if neither is
 * set. An empty text counts as a change, so `emoji: ''` without a colour still gives the emoji
 * label.
 */
function saveLabel({ emoji, color }: Badge): string {
  if (color !== undefined) return 'Сохранить оформление';
  return emoji !== undefined ? 'Сохранить эмодзи' : 'Сохранить название';
}
