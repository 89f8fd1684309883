/*
 * Lets the user tick drafts, enter a passphrase and export them to an encrypted file through the
 * desktop bridge. The ticked ids belong to the parent, while the passphrase lives here and is
 * cleared after each attempt. Submitting goes through run with a progress message; the form needs
 * at least one ticked draft and a passphrase of the minimum length.
 */
import { type FormEvent, useState } from 'react';
import type { PublicMailAccount } from '../../../shared/accounts/account.ts';
import type { PublicDraft } from '../../../shared/compose/draft.ts';
import { MAX_TRANSFER_DRAFTS } from '../../../shared/compose/draft-transfer.ts';
import { FormButtons } from '../../kit/controls/form-buttons.tsx';
import { PASSPHRASE_MIN, PassphraseField } from '../../kit/controls/passphrase-field.tsx';
import { requireDesktopBridge } from '../../kit/process/bridge.ts';
import { DraftSummary } from './draft-summary.tsx';
import type { TransferForm } from './transfer-form.ts';

type Props = TransferForm & {
  accounts: readonly PublicMailAccount[];
  drafts: readonly PublicDraft[];
  selected: readonly string[];
  /**
   * Receives the complete new selection, not just the id that changed.
   */
  onSelect: (ids: string[]) => void;
};

export function DraftExportForm(props: Props) {
  const { busy, status, run, onDone, accounts, drafts, selected, onSelect } = props;
  const [phrase, setPhrase] = useState('');

  function submit(event: FormEvent) {
    // Without this, the browser would submit the form itself and load a page.
    event.preventDefault();
    run('Шифруем черновики…', async () => {
      try {
        // Copies the ids, because selected is a read-only array that belongs to the parent.
        const request = { draftIds: [...selected], passphrase: phrase };
        const saved = await requireDesktopBridge().exportDraftArchive(request);
        // A falsy result means that nothing was reported as saved: the action ends without the
        // success message and without an error.
        if (saved) onDone('Зашифрованный файл черновиков сохранён');
      } finally {
        // Runs after success, failure and a falsy result alike, so the passphrase doesn't linger
        // in the form and has to be typed again for another try.
        setPhrase('');
      }
    });
  }

  // The button above the list has two roles. With anything ticked it clears the selection; with
  // nothing ticked it takes drafts from the top of the list up to the limit, so three drafts under
  // a higher limit are all ticked.
  return (
    <form onSubmit={submit}>
      <p>Выберите черновики для зашифрованного файла. Вложения сохранятся вместе с письмами.</p>
      {drafts.length === 0 ? (
        <p className="note">На этом компьютере пока нет черновиков.</p>
      ) : (
        <>
          <div className="transfer-count">
            <span>
              Выбрано {selected.length} из {drafts.length}
            </span>
            <button
              type="button"
              className="link-button"
              disabled={busy}
              onClick={() =>
                onSelect(selected.length > 0 ? [] : drafts.slice(0, MAX_TRANSFER_DRAFTS).map(({ id }) => id))
              }
            >
              {selected.length > 0 ? 'Снять выбор' : `Выбрать до ${MAX_TRANSFER_DRAFTS}`}
            </button>
          </div>
          <ul className="transfer-drafts">
            {drafts.map(({ id, accountId, subject, updatedAt, attachments }) => {
              // At the limit, unticked drafts are disabled, but ticked ones stay enabled so that
              // the user can free a place. A newly ticked id goes to the end of the selection,
              // which therefore follows the order of ticking and not that of the list.
              const isSelected = selected.includes(id);
              return (
                <li key={id}>
                  <label className="check">
                    <input
                      type="checkbox"
                      checked={isSelected}
                      disabled={busy || (!isSelected && selected.length >= MAX_TRANSFER_DRAFTS)}
                      onChange={() =>
                        onSelect(isSelected ? selected.filter((other) => other !== id) : [...selected, id])
                      }
                    />
                    <span>
                      <DraftSummary
                        subject={subject}
                        email={accounts.find((account) => account.id === accountId)?.email}
                        updatedAt={updatedAt}
                        attachmentCount={attachments.length}
                      />
                    </span>
                  </label>
                </li>
              );
            })}
          </ul>
          <PassphraseField value={phrase} disabled={busy} onChange={setPhrase} />
        </>
      )}
      {status}
      <FormButtons busy={busy} disabled={phrase.length < PASSPHRASE_MIN || selected.length === 0}>
        Сохранить файл
      </FormButtons>
    </form>
  );
}
