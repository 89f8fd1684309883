import { Check, Plus, X } from 'lucide-react';
import { memo, useCallback, useMemo, useState } from 'react';
import { FindField } from '../kit/controls/find-field.tsx';
import { IconButton } from '../kit/controls/icon-button.tsx';
import { InlineError } from '../kit/controls/inline-error.tsx';
import { LongList } from '../kit/lists/long-list.tsx';
import { errorMessage } from '../kit/process/error-message.ts';
import {
  type AddressBookEntry,
  type AddressBookTab,
  addressBookEntryLabel,
  listAddressBookEntries,
  memberAddresses,
} from './book-entries.ts';
import { BookEntry } from './book-entry.tsx';
import { AddressBookLoadState, AddressBookTabs } from './book-parts.tsx';
import { useAddressBook } from './open-book.ts';
import { RECIPIENT_TARGETS, type RecipientTarget } from './recipients.ts';
import './contacts.css';

type Props = {
  onClose: () => void;
  /** Adds the addresses to a field of the letter and returns how many were new. */
  onAdd: (target: RecipientTarget, addresses: string[]) => number;
  onUnlock?: (retry: () => void) => void;
  disabled: boolean;
};

const NOTHING = { error: '', status: '' };
const EMPTY = {
  contacts: 'В адресной книге пока нет контактов.',
  groups: 'В адресной книге пока нет групп.',
};

/** Adds contacts and groups to the address fields of a letter. */
export function AddressBookRecipientPicker({ onClose, onAdd, onUnlock, disabled }: Props) {
  const { book, failure, reload } = useAddressBook();
  const [tab, setTab] = useState<AddressBookTab>('contacts');
  const [target, setTarget] = useState<RecipientTarget>('to');
  const [query, setQuery] = useState('');
  const [outcome, setOutcome] = useState(NOTHING);
  const entries = useMemo(() => book && listAddressBookEntries(book, tab, query), [book, tab, query]);

  const add = useCallback(
    (entry: AddressBookEntry) => {
      if (!book) return;
      const addresses = entry.kind === 'contact' ? [entry.value.email] : memberAddresses(book, entry.value);
      try {
        const added = onAdd(target, addresses);
        const status = added > 0 ? `Добавлено адресов · ${added}` : 'Эти адреса уже указаны в письме.';
        setOutcome({ ...NOTHING, status });
      } catch (error) {
        setOutcome({ ...NOTHING, error: errorMessage(error) });
      }
    },
    [book, onAdd, target],
  );

  return (
    <section className="recipient-picker" aria-label="Выбор получателей из адресной книги">
      <header>
        <h3>Адресная книга</h3>
        <IconButton label="Закрыть выбор получателей" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      {!entries && <AddressBookLoadState failure={failure} onRetry={reload} onUnlock={onUnlock} />}
      {entries && (
        <>
          <div className="picker-tools">
            <AddressBookTabs
              tab={tab}
              setTab={(next) => {
                setTab(next);
                setQuery('');
                setOutcome(NOTHING);
              }}
            />
            <label>
              Куда добавить
              <select
                value={target}
                disabled={disabled}
                onChange={(event) => {
                  setTarget(event.target.value as RecipientTarget);
                  setOutcome(NOTHING);
                }}
              >
                {RECIPIENT_TARGETS.map((field) => (
                  <option key={field.target} value={field.target}>
                    {field.label}
                  </option>
                ))}
              </select>
            </label>
            <FindField label="Поиск" value={query} onChange={setQuery} focusesFirst />
          </div>
          <div className="picker-list">
            {entries.length === 0 && (
              <p className="note">{query.trim() ? 'Ничего не найдено.' : EMPTY[tab]}</p>
            )}
            <LongList key={tab} items={entries} question={query}>
              {(entry) => <OfferedEntry key={entry.value.id} entry={entry} disabled={disabled} onAdd={add} />}
            </LongList>
          </div>
          {outcome.error && <InlineError>{outcome.error}</InlineError>}
          <p role="status" className="done-line">
            {outcome.status && (
              <>
                <Check />
                {outcome.status}
              </>
            )}
          </p>
        </>
      )}
    </section>
  );
}

type OfferedProps = { entry: AddressBookEntry; disabled: boolean; onAdd: (entry: AddressBookEntry) => void };

const OfferedEntry = memo(function OfferedEntry({ entry, disabled, onAdd }: OfferedProps) {
  const isEmpty = entry.kind === 'group' && entry.value.contactIds.length === 0;
  return (
    <BookEntry
      entry={entry}
      actions={
        <IconButton
          label={`Добавить ${addressBookEntryLabel(entry)}`}
          disabled={disabled || isEmpty}
          onClick={() => onAdd(entry)}
        >
          <Plus />
        </IconButton>
      }
    />
  );
});
