/*
 * Shows the form for a new or existing contact, together with the folder for its new mail. The
 * fields come from `useEditedEntry`, while the folder choice is kept here. Submitting hands both
 * to `changeContact`, which runs `prepare` and saves the contact along with its folder rule. After
 * a conflict with another device, a panel offers the current version, and saving waits until it
 * has been loaded.
 */
import { type FormEvent, useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { AddressBookContact } from '../../shared/contacts/address-book.ts';
import { normalizeAddressBookContactFields } from '../../shared/contacts/contact-fields.ts';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { errorMessage } from '../kit/process/error-message.ts';
import { ConflictPanel } from './book-parts.tsx';
import { ContactFolderRouting } from './contact-folder-routing.tsx';
import { type FolderChoice, findContactFolderRule } from './contact-folder-rule.ts';
import { useEditedEntry } from './edited-entry.ts';
import type { OpenBook } from './open-book.ts';

type Props = {
  openBook: OpenBook;
  accounts: readonly PublicMailAccount[];
  contact: AddressBookContact | undefined;
};

export function ContactForm({ openBook, accounts, contact }: Props) {
  const { syncOwner, book, rules, onClose } = openBook;
  const blank = { name: '', email: '' };
  const edited = useEditedEntry(openBook, contact, blank, ({ contacts }) => contacts);
  const { value, base, action, change, showFresh } = edited;
  /** Undefined until the user changes it. */
  const [folder, setFolder] = useState<FolderChoice>();
  const { busy, failure, conflict, waitsForFresh } = action;
  const formerId = contact && contact.id !== value.id ? contact.id : undefined;
  // Until the contact is saved, its rule still has the former id. Looking up the new id would show
  // the contact as having no folder.
  const rule = findContactFolderRule(rules.value, formerId ?? value.id);

  function submit(event: FormEvent) {
    event.preventDefault();
    // Holds even if the form is submitted without the disabled button, so that an unseen version
    // isn't overwritten.
    if (waitsForFresh) return;
    if (value.email.trim() === '') return action.setFailure('Укажите электронную почту контакта.');
    // `prepare` is passed without being called, so that the action catches what it throws and the
    // form shows it as a failure.
    void action.changeContact(prepare, folder, 'Контакт сохранён', formerId);
  }

  function prepare() {
    const fields = normalizeAddressBookContactFields(value);
    const address = fields.email.toLowerCase();
    // The contact's own id is skipped, or saving it with an unchanged address would be refused.
    // Addresses that differ only in case count as the same.
    if (book.contacts.some(({ id, email }) => id !== value.id && email.toLowerCase() === address)) {
      throw new Error('Контакт с таким адресом уже есть в адресной книге.');
    }
    return { kind: 'save-contact', syncOwner, contact: { id: value.id, ...fields }, base } as const;
  }

  // Until the user picks a folder, the fields show the stored rule, or else the first account
  // without a folder. This default isn't saved, because `folder` is still undefined. The fields
  // appear only once the rules are loaded, so a stored folder is never shown as missing. For the
  // conflict panel, `&&` passes null and undefined on unchanged, as they mean different things
  // there.
  return (
    <Modal title={contact ? 'Редактировать контакт' : 'Новый контакт'} inPlace busy={busy} onClose={onClose}>
      <form onSubmit={submit}>
        <TextField
          label="Имя"
          maxLength={120}
          value={value.name}
          disabled={busy}
          onChange={(name) => change({ name })}
        />
        <TextField
          label="Электронная почта"
          inputMode="email"
          spellCheck={false}
          maxLength={320}
          required
          value={value.email}
          disabled={busy}
          onChange={(email) => change({ email })}
        />
        {accounts.length > 0 && (
          <>
            <hr />
            {rules.value ? (
              <ContactFolderRouting
                accounts={accounts}
                value={
                  folder ?? {
                    accountId: rule?.accountId ?? accounts[0]?.id ?? '',
                    path: rule?.destination ?? '',
                  }
                }
                onChange={setFolder}
                disabled={busy}
              />
            ) : (
              <RulesState failure={rules.failure} onRetry={rules.reload} />
            )}
          </>
        )}
        {failure && <InlineError>{failure}</InlineError>}
        {conflict && (
          <ConflictPanel
            book={book}
            fresh={conflict.fresh && { kind: 'contact', value: conflict.fresh }}
            busy={busy}
            onShow={() => showFresh()}
          />
        )}
        <FormButtons busy={busy} disabled={waitsForFresh} onCancel={onClose}>
          {edited.submitLabel('Сохранить контакт')}
        </FormButtons>
      </form>
    </Modal>
  );
}

/**
 * The form can be saved in both states. If the address of an existing contact changes, saving
 * reads the rules itself.
 */
function RulesState({ failure, onRetry }: { failure: unknown; onRetry: () => void }) {
  if (failure === undefined) {
    return (
      <p className="note" role="status">
        Загружаем привязку к папке…
      </p>
    );
  }
  return (
    <InlineError>
      Не удалось загрузить привязку к папке. {errorMessage(failure)}{' '}
      <button type="button" className="link-button" onClick={onRetry}>
        Повторить
      </button>
    </InlineError>
  );
}
