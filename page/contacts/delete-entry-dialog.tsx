import { InlineError } from '../kit/controls/inline-error.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { addressBookErrorText, isBookConflict } from './address-book-error.ts';
import { useBookAction } from './book-action.ts';
import { type AddressBookEntry, findEntry } from './book-entries.ts';
import { BookEntry } from './book-entry.tsx';
import { ConflictPanel } from './book-parts.tsx';
import { findContactFolderRule } from './contact-folder-rule.ts';
import type { OpenBook } from './open-book.ts';

const ENTRY_CHANGED = 'Запись изменилась на другом устройстве.';
/** The general text speaks of typed values, which this dialog doesn't have. */
const describe = (failure: unknown) =>
  isBookConflict(failure) ? ENTRY_CHANGED : addressBookErrorText(failure);

/** Asks before deleting a contact or a group. If it has changed since it was shown, it isn't deleted. */
export function DeleteEntryDialog({ openBook, entry }: { openBook: OpenBook; entry: AddressBookEntry }) {
  const { syncOwner, rules, onClose } = openBook;
  const action = useBookAction(openBook, (book) => findEntry(book, entry), describe);
  const { busy, failure, conflict, waitsForFresh } = action;
  const title = entry.kind === 'contact' ? 'Удалить контакт' : 'Удалить группу';
  const hasFolder = findContactFolderRule(rules.value, entry.value.id) !== undefined;

  function remove() {
    const { kind, value } = conflict?.fresh ?? entry;
    void (kind === 'contact'
      ? action.changeContact(
          () => ({ kind: 'delete-contact', syncOwner, base: value }),
          undefined,
          'Контакт удалён',
        )
      : action.change({ kind: 'delete-group', syncOwner, base: value }, 'Группа удалена'));
  }

  return (
    <Modal title={title} inPlace busy={busy} onClose={onClose}>
      <ul className="entries">
        <BookEntry entry={entry} />
      </ul>
      {entry.kind === 'contact' && (
        <p>
          {hasFolder
            ? 'Контакт исчезнет из групп адресной книги, а его привязка к папке будет удалена.'
            : 'Контакт также исчезнет из групп адресной книги.'}
        </p>
      )}
      {(failure || conflict) && <InlineError>{failure || ENTRY_CHANGED}</InlineError>}
      {conflict && (
        <ConflictPanel
          book={openBook.book}
          fresh={conflict.fresh}
          busy={busy}
          onShow={() => action.loadFresh()}
        />
      )}
      <div className="modal-actions">
        <button type="button" className="button" disabled={busy} onClick={onClose}>
          Отмена
        </button>
        <button
          type="button"
          className="button danger"
          disabled={busy || waitsForFresh || conflict?.fresh === null}
          onClick={remove}
        >
          {title}
        </button>
      </div>
    </Modal>
  );
}
