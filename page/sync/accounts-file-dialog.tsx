/*
 * Asks for a password and then exports the mailboxes to a file or reads them from one through the
 * desktop bridge. Both directions share the form and the `submit` to `exchange` path; `mode` picks
 * the texts and the bridge call. An import changes nothing here: it passes a preview to the
 * parent, which takes over from there.
 */
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { TransferPreview } from '../../shared/sync/operations.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { PASSPHRASE_MIN, PassphraseField } from '../kit/controls/passphrase-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import { useWorkspace } from '../workspace/workspace.ts';

type Props = {
  mode: 'export' | 'import';
  onPreview: (preview: TransferPreview) => void;
  onClose: () => void;
};

/** Exports the mailboxes to an encrypted file, or imports them from one. */
export function AccountsFileDialog({ mode, onPreview, onClose }: Props) {
  const { workspace } = useWorkspace();
  const [phrase, setPhrase] = useState('');
  const { busy, failure, run } = useSingleAction();
  const exports = mode === 'export';
  // Counts the raw length, spaces included. The rule is the same for import and export.
  const ready = phrase.length >= PASSPHRASE_MIN;

  /** When the user chooses no file, the settings return without a message. */
  async function exchange(passphrase: string) {
    const bridge = requireDesktopBridge();
    if (exports) {
      // A falsy result means that no file was written, so there is no toast.
      if (await bridge.exportVault({ passphrase })) workspace.showToast('Зашифрованная копия сохранена');
    } else {
      const preview = await bridge.importVault({ passphrase });
      if (preview) onPreview(preview);
    }
    // Runs after a finished exchange and after a cancelled choice of file. If the bridge throws,
    // it is skipped and the dialog stays open to show the failure.
    onClose();
  }

  async function submit(event: FormEvent) {
    event.preventDefault();
    // Repeats the button's condition, so a submit that comes some other way cannot send a short
    // password.
    if (!ready) return;
    await run(() => exchange(phrase));
    // Waits for the exchange, then drops the password from state. If the dialog is still open
    // after a failure, the field is empty, `ready` is false and the password has to be typed
    // again.
    setPhrase('');
  }

  return (
    <Modal title={exports ? 'Экспорт файла' : 'Импорт файла'} inPlace busy={busy} onClose={onClose}>
      <form onSubmit={submit}>
        <p>
          {exports
            ? 'Задайте пароль для локальной копии почтовых аккаунтов.'
            : 'Введите пароль, заданный при создании локального файла.'}
        </p>
        <PassphraseField
          label="Пароль для файла"
          autoComplete={exports ? 'new-password' : 'off'}
          value={phrase}
          disabled={busy}
          onChange={setPhrase}
        />
        {failure && <InlineError>{failure}</InlineError>}
        <FormButtons busy={busy} disabled={!ready} cancel="Назад" onCancel={onClose}>
          {busy && <LoaderCircle className="spin" />}
          {exports ? 'Сохранить файл' : 'Выбрать файл'}
        </FormButtons>
      </form>
    </Modal>
  );
}
