import { type FormEvent, memo, useCallback, useMemo, useState } from 'react';
import type { AddressBookGroup } from '../../shared/contacts/address-book.ts';
import { FindField } from '../kit/controls/find-field.tsx';
import { FormButtons } from '../kit/controls/form-buttons.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { TextField } from '../kit/controls/text-field.tsx';
import { LongList } from '../kit/lists/long-list.tsx';
import { RowCheck } from '../kit/lists/row-check.tsx';
import { Modal } from '../kit/overlays/modal.tsx';
import { type AddressBookEntry, addressBookEntryLabel, listAddressBookEntries } from './book-entries.ts';
import { BookEntry } from './book-entry.tsx';
import { ConflictPanel } from './book-parts.tsx';
import { useEditedEntry } from './edited-entry.ts';
import type { OpenBook } from './open-book.ts';

const MAX_MEMBERS = 100;

type Props = { openBook: OpenBook; group: AddressBookGroup | undefined };

export function GroupForm({ openBook, group }: Props) {
  const { syncOwner, book, onClose } = openBook;
  const blank = { name: '', contactIds: [] };
  const edited = useEditedEntry<AddressBookGroup>(openBook, group, blank, ({ groups }) => groups);
  const { value, base, action, change, showFresh } = edited;
  const { busy, failure, conflict, waitsForFresh } = action;

  function submit(event: FormEvent) {
    event.preventDefault();
    if (waitsForFresh) return;
    const name = value.name.trim();
    if (name === '') return action.setFailure('Укажите название группы.');
    void action.change(
      { kind: 'save-group', syncOwner, group: { ...value, name }, base },
      'Группа сохранена',
    );
  }

  return (
    <Modal title={group ? 'Редактировать группу' : 'Новая группа'} tall inPlace busy={busy} onClose={onClose}>
      <form className="group-form" onSubmit={submit}>
        <TextField
          label="Название группы"
          maxLength={120}
          required
          value={value.name}
          disabled={busy}
          onChange={(name) => change({ name })}
        />
        <GroupMembers
          book={book}
          members={value.contactIds}
          disabled={busy}
          // Sorted, so that selecting and deselecting a contact leaves the form unchanged.
          onChange={(contactIds) => change({ contactIds: contactIds.toSorted() })}
        />
        {failure && <InlineError>{failure}</InlineError>}
        {conflict && (
          <ConflictPanel
            book={book}
            fresh={conflict.fresh && { kind: 'group', value: conflict.fresh }}
            busy={busy}
            onShow={() =>
              showFresh((entry, { contacts }) => {
                const known = new Set(contacts.map(({ id }) => id));
                return { ...entry, contactIds: entry.contactIds.filter((id) => known.has(id)) };
              })
            }
          />
        )}
        <FormButtons busy={busy} disabled={waitsForFresh} onCancel={onClose}>
          {edited.submitLabel('Сохранить группу')}
        </FormButtons>
      </form>
    </Modal>
  );
}

type MembersProps = {
  book: OpenBook['book'];
  members: readonly string[];
  disabled: boolean;
  onChange: (members: string[]) => void;
};

function GroupMembers({ book, members, disabled, onChange }: MembersProps) {
  const [query, setQuery] = useState('');
  const entries = useMemo(() => listAddressBookEntries(book, 'contacts', query), [book, query]);
  const isFull = members.length >= MAX_MEMBERS;
  const toggle = useCallback(
    (id: string) =>
      onChange(members.includes(id) ? members.filter((member) => member !== id) : [...members, id]),
    [members, onChange],
  );
  return (
    <fieldset className="group-members" disabled={disabled}>
      <legend>
        Контакты в группе · {members.length} из {MAX_MEMBERS}
      </legend>
      {book.contacts.length === 0 ? (
        <p className="note">Сначала добавьте контакты в адресную книгу.</p>
      ) : (
        <>
          {/* biome-ignore lint/a11y/noStaticElementInteractions: Enter in the search would save the group */}
          <div onKeyDown={(event) => event.key === 'Enter' && event.preventDefault()}>
            <FindField label="Найти контакт" value={query} onChange={setQuery} />
          </div>
          <LongList items={entries} question={query}>
            {(entry) => {
              const isMember = members.includes(entry.value.id);
              return (
                <Candidate
                  key={entry.value.id}
                  entry={entry}
                  isMember={isMember}
                  disabled={!isMember && isFull}
                  onToggle={toggle}
                />
              );
            }}
          </LongList>
        </>
      )}
    </fieldset>
  );
}

type CandidateProps = {
  entry: AddressBookEntry;
  isMember: boolean;
  disabled: boolean;
  onToggle: (id: string) => void;
};

const Candidate = memo(function Candidate({ entry, isMember, disabled, onToggle }: CandidateProps) {
  const box = (
    <RowCheck
      aria-label={addressBookEntryLabel(entry)}
      checked={isMember}
      disabled={disabled}
      onChange={() => onToggle(entry.value.id)}
    />
  );
  return <BookEntry entry={entry} mark={box} />;
});
