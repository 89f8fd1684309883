/*
 * Asks for a passphrase and then either exports the chosen messages or restores a backup,
 * depending on whether the request has messages. Both ways share the form, the validation and
 * `submit`, and both helpers return a text on success or undefined when no file was chosen.
 * `submit` relies on that difference to decide whether to close the dialog.
 */
import { type FormEvent, useState } from 'react';
import { MAIL_BACKUP_MAX } from '../../shared/archive/mail-backup.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { PASSPHRASE_MIN, PassphraseField } from '../kit/controls/passphrase-field.tsx';
import { ProgressLine } from '../kit/controls/progress-line.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { useSingleAction } from '../kit/state/single-action.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';

/** Exports the given messages to an encrypted file. Without messages, it restores them from such a file. */
export default function MailBackupDialog({ workspace, request, onClose }: DialogProps<'mailBackup'>) {
  // Undefined selects restoring. An empty array is truthy, so it counts as an export of nothing
  // and is rejected by `countFits`.
  const { messages } = request;
  const [phrase, setPhrase] = useState('');
  const [repeated, setRepeated] = useState('');
  const { busy, failure, run } = useSingleAction();
  // An export takes from 1 to `MAIL_BACKUP_MAX` messages, both included. Restoring has no count to
  // check.
  const countFits = !messages || (messages.length > 0 && messages.length <= MAIL_BACKUP_MAX);
  // Only an export needs the phrase twice, since a typing mistake there would encrypt the file
  // with a phrase the user doesn't know.
  const ready = countFits && phrase.length >= PASSPHRASE_MIN && (!messages || repeated === phrase);

  function submit(event: FormEvent) {
    event.preventDefault();
    // Repeats the condition that disables the button, so no submit event can start an export with
    // unequal or short phrases.
    if (!ready) return;
    void run(async () => {
      // Errors aren't caught here: after the cleanup in `finally` they go on to `run`.
      try {
        const done = await (messages ? exportBackup(messages, phrase) : restoreBackup(phrase));
        // No file was chosen, so the dialog stays open without a message and the user can try
        // again.
        if (done === undefined) return;
        onClose();
        workspace.showToast(done);
      } finally {
        // Runs after success, failure and a cancelled file choice alike, so the phrase doesn't
        // stay in the form. Any further attempt starts with empty fields.
        setPhrase('');
        setRepeated('');
      }
    });
  }

  return (
    <Modal title={messages ? 'Резервная копия писем' : 'Восстановление писем'} busy={busy} onClose={onClose}>
      <form onSubmit={submit}>
        {messages ? (
          <>
            <p>
              Выбрано писем: {messages.length}. Сохраним письма с вложениями в зашифрованный файл. Для
              восстановления понадобится эта фраза.
            </p>
            <p className="note">До {MAIL_BACKUP_MAX} писем и 1 ГБ на файл. До 30 МБ на письмо.</p>
          </>
        ) : (
          <p>
            Укажите фразу и выберите файл копии. Письма с вложениями будут сохранены как файлы EML в новой
            папке на этом компьютере.
          </p>
        )}
        <PassphraseField
          autoComplete={messages ? 'new-password' : 'current-password'}
          value={phrase}
          disabled={busy}
          onChange={setPhrase}
        />
        {messages && (
          <PassphraseField label="Повторите фразу" value={repeated} disabled={busy} onChange={setRepeated} />
        )}
        {messages && !busy && repeated !== '' && repeated !== phrase && (
          <InlineError>Фразы не совпадают.</InlineError>
        )}
        {!countFits && <InlineError>Выберите от 1 до {MAIL_BACKUP_MAX} писем.</InlineError>}
        {failure && <InlineError>{failure}</InlineError>}
        {busy && (
          <ProgressLine>
            {messages ? 'Загружаем и шифруем письма…' : 'Открываем резервную копию…'}
          </ProgressLine>
        )}
        <FormButtons busy={busy} disabled={!ready} onCancel={onClose}>
          {messages ? 'Сохранить копию' : 'Выбрать файл'}
        </FormButtons>
      </form>
    </Modal>
  );
}

/** Returns the text to show afterwards, or nothing if the user chose no file. */
async function exportBackup(messages: MessageRef[], passphrase: string): Promise<string | undefined> {
  // A null answer becomes undefined, which `submit` takes as cancelled. An answer with `count: 1`
  // gives "… Писем: 1".
  const saved = await requireDesktopBridge().exportMailBackup({ messages, passphrase });
  return saved ? `Зашифрованная копия сохранена. Писем: ${saved.count}` : undefined;
}

/**
 * Follows the same convention as `exportBackup`. The text also names the folder, which the user
 * needs to find the restored files.
 */
async function restoreBackup(passphrase: string): Promise<string | undefined> {
  const restored = await requireDesktopBridge().restoreMailBackup({ passphrase });
  return restored ? `Восстановлено писем: ${restored.count}. Папка ${restored.directory}` : undefined;
}
