/*
 * Lists the contacts and groups of one sync owner and opens the forms for adding, editing,
 * deleting and importing. The loaded book, the tab and the search text determine the listed
 * entries, while `task` says which form is open, if any. The editing and delete forms get an
 * `OpenBook`, which bundles the book, its setter and the callbacks that end the task, so a saved
 * change reaches the list through the same state. Until the book is loaded, its load state stands
 * where the list would be and no form can open.
 */
import { BookUser, Check, Pencil, Plus, Trash2, Users } from 'lucide-react';
import { memo, useCallback, useMemo, useState } from 'react';
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { AddressBookContact, AddressBookGroup } from '../../shared/contacts/address-book.ts';
import { FindField } from '../kit/controls/find-field.tsx';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { EmptyState } from '../kit/lists/empty-state.tsx';
import { LongList } from '../kit/lists/long-list.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import type { DialogProps } from '../workspace/dialog-props.ts';
import { useWorkspace } from '../workspace/workspace.ts';
import {
  type AddressBookEntry,
  type AddressBookTab,
  addressBookEntryLabel,
  listAddressBookEntries,
} from './book-entries.ts';
import { BookEntry } from './book-entry.tsx';
import { AddressBookLoadState, AddressBookTabs } from './book-parts.tsx';
import { findContactFolderRule } from './contact-folder-rule.ts';
import { ContactForm } from './contact-form.tsx';
import { DeleteEntryDialog } from './delete-entry-dialog.tsx';
import { GroupForm } from './group-form.tsx';
import { ContactsImportDialog } from './import/contacts-import-dialog.tsx';
import { type OpenBook, useAddressBook, useContactRules } from './open-book.ts';
import './contacts.css';

/** Each sync account has its own address book. */
export default function AddressBookOfOwner({ workspace, onClose }: DialogProps<'addressBook'>) {
  const { state, view } = useWorkspace();
  // Nothing is rendered without an owner. Since the owner is also the key, a change of owner
  // remounts the dialog, and no search text or open form of the former owner is carried over.
  const { syncOwner } = view;
  return (
    syncOwner && (
      <AddressBookDialog
        key={syncOwner}
        accounts={state.snapshot.accounts}
        syncOwner={syncOwner}
        onClose={onClose}
        onUnlock={() => workspace.openSettings('sync')}
      />
    )
  );
}

type Props = {
  accounts: readonly PublicMailAccount[];
  syncOwner: string;
  onClose: () => void;
  onUnlock: (retry: () => void) => void;
};
/** The form or dialog shown in place of the list. */
type Task =
  | { do: 'edit-contact'; contact?: AddressBookContact }
  | { do: 'edit-group'; group?: AddressBookGroup }
  | { do: 'delete'; entry: AddressBookEntry }
  | { do: 'import' };

/**
 * The keys must be the values of `AddressBookTab`, because the dialog looks up its texts by the
 * current tab.
 */
const TABS = {
  contacts: {
    find: 'Найти контакт',
    add: 'Новый контакт',
    icon: BookUser,
    empty: 'Добавьте контакт, чтобы выбирать его при написании письма.',
  },
  groups: {
    find: 'Найти группу',
    add: 'Новая группа',
    icon: Users,
    empty: 'Создайте группу из контактов для быстрой рассылки.',
  },
};

function AddressBookDialog({ accounts, syncOwner, onClose, onUnlock }: Props) {
  const { book, setBook, failure, reload } = useAddressBook();
  // Mail rules are kept apart from the book. The folder beside an entry comes from the rule found
  // by the entry's id, so it follows a change of the rules without a change of the book.
  const rules = useContactRules();
  // Serves as the key of the list too, so a switch mounts a new list and no state passes from
  // contacts to groups.
  const [tab, setTab] = useState<AddressBookTab>('contacts');
  const [query, setQuery] = useState('');
  const [notice, setNotice] = useState('');
  const [task, setTask] = useState<Task>();
  // Undefined means that the book isn't loaded, and an empty array that nothing is there or
  // nothing was found; the body shows something different for each. The memo keeps the same array
  // while only the notice or the task changes.
  const entries = useMemo(() => book && listAddressBookEntries(book, tab, query), [book, tab, query]);
  const texts = TABS[tab];

  // Keeps its identity between renders because it is passed to the memoized rows; a new function
  // each time would make them all render again.
  const begin = useCallback((next: Task) => {
    // The result of the previous task disappears as soon as the next one starts.
    setNotice('');
    setTask(next);
  }, []);

  // Ends a task that succeeded: the form goes away and its text appears in the footer. A cancelled
  // task goes through `onClose` below and leaves no text.
  function finish(done: string) {
    setTask(undefined);
    setNotice(done);
  }

  // Undefined for as long as the book is. The forms are rendered only with it, so they can count
  // on a loaded book.
  const openBook: OpenBook | undefined = book && {
    syncOwner,
    book,
    setBook,
    rules,
    onDone: finish,
    // Closes the form alone; the `onClose` from the props closes the whole address book.
    onClose: () => setTask(undefined),
  };

  return (
    <>
      <Modal
        title="Адресная книга"
        wide
        tall
        onClose={onClose}
        tools={
          <>
            <AddressBookTabs
              tab={tab}
              setTab={(next) => {
                setTab(next);
                // Text typed to find a contact would otherwise filter the groups as well, and
                // could make that tab look empty.
                setQuery('');
              }}
            />
            {book && (
              <>
                <FindField
                  label={texts.find}
                  placeholder="Поиск"
                  value={query}
                  onChange={setQuery}
                  focusesFirst
                />
                <button
                  type="button"
                  className="button primary"
                  onClick={() => begin({ do: tab === 'contacts' ? 'edit-contact' : 'edit-group' })}
                >
                  <Plus />
                  {texts.add}
                </button>
                {tab === 'contacts' && (
                  <button type="button" className="button" onClick={() => begin({ do: 'import' })}>
                    Импортировать контакты
                  </button>
                )}
              </>
            )}
          </>
        }
        footer={
          <>
            {notice && (
              <p role="status" className="start done-line">
                <Check />
                {notice}
              </p>
            )}
            <button type="button" className="button" onClick={onClose}>
              Готово
            </button>
          </>
        }
      >
        {!entries && <AddressBookLoadState failure={failure} onRetry={reload} onUnlock={onUnlock} />}
        {entries?.length === 0 && (
          <EmptyState icon={texts.icon}>{query.trim() ? 'Ничего не найдено.' : texts.empty}</EmptyState>
        )}
        {entries && entries.length > 0 && (
          <LongList key={tab} items={entries} question={query}>
            {(entry) => (
              <ListedEntry
                key={entry.value.id}
                entry={entry}
                folder={findContactFolderRule(rules.value, entry.value.id)?.destination}
                onBegin={begin}
              />
            )}
          </LongList>
        )}
      </Modal>
      {openBook && task?.do === 'edit-contact' && (
        <ContactForm openBook={openBook} accounts={accounts} contact={task.contact} />
      )}
      {openBook && task?.do === 'edit-group' && <GroupForm openBook={openBook} group={task.group} />}
      {openBook && task?.do === 'delete' && <DeleteEntryDialog openBook={openBook} entry={task.entry} />}
      {openBook && task?.do === 'import' && (
        <ContactsImportDialog
          syncOwner={syncOwner}
          book={openBook.book}
          onClose={openBook.onClose}
          onRefresh={setBook}
          onSaved={({ book: saved, added, duplicates }) => {
            setBook(saved);
            // An old search could hide the contacts that were just added.
            setQuery('');
            // Five added and two duplicates give both sentences; with no duplicates the second one
            // is left out.
            finish(
              `Добавлено контактов · ${added}` +
                (duplicates > 0 ? `. Совпадений пропущено · ${duplicates}` : ''),
            );
          }}
        />
      )}
    </>
  );
}

type ListedProps = {
  entry: AddressBookEntry;
  /**
   * Undefined when no rule is found for the entry.
   */
  folder: string | undefined;
  onBegin: (task: Task) => void;
};

/**
 * Skips rendering while its three props are the same, for instance when a form opens or a notice
 * changes. The folder is passed as a string instead of the whole rule, so it is compared by its
 * text and a reloaded but equal rule changes nothing.
 */
const ListedEntry = memo(function ListedEntry({ entry, folder, onBegin }: ListedProps) {
  const label = addressBookEntryLabel(entry);
  // The kind decides which form opens, and it also narrows the type of `value` to a contact or a
  // group.
  const edit = () =>
    onBegin(
      entry.kind === 'contact'
        ? { do: 'edit-contact', contact: entry.value }
        : { do: 'edit-group', group: entry.value },
    );
  return (
    <BookEntry
      entry={entry}
      folder={folder}
      actions={
        <>
          <IconButton label={`Редактировать ${label}`} onClick={edit}>
            <Pencil />
          </IconButton>
          <IconButton
            label={`Удалить ${label}`}
            className="danger"
            onClick={() => onBegin({ do: 'delete', entry })}
          >
            <Trash2 />
          </IconButton>
        </>
      }
    />
  );
});
