import { useState } from 'react';
import type { AddressBook } from '../../shared/contacts/address-book.ts';
import { useBookAction } from './book-action.ts';
import type { OpenBook } from './open-book.ts';

/** The state of a form for an entry. Without `given` the entry is new. */
export function useEditedEntry<Entry extends { id: string }>(
  openBook: OpenBook,
  given: Entry | undefined,
  blank: Omit<Entry, 'id'>,
  entriesOf: (book: AddressBook) => Entry[],
) {
  const [value, setValue] = useState(() => given ?? ({ ...blank, id: crypto.randomUUID() } as Entry));
  /** The entry when the user began to edit it. */
  const [base, setBase] = useState(given ?? null);
  const action = useBookAction(openBook, (book) => entriesOf(book).find(({ id }) => id === value.id));

  const showFresh = (adapt: (value: Entry, book: AddressBook) => Entry = (entry) => entry) =>
    action.loadFresh((fresh, book) => {
      setBase(fresh);
      // If the entry was deleted elsewhere, it gets a new id, because a deleted one can't be used again.
      const next = fresh ? withFresh(value, base, fresh) : { ...value, id: crypto.randomUUID() };
      setValue(adapt(next, book));
    });

  return {
    value,
    base,
    action,
    change: (fields: Partial<Entry>) => setValue((current) => ({ ...current, ...fields })),
    showFresh,
    submitLabel(label: string): string {
      if (action.busy) return 'Сохраняем…';
      if (action.conflict?.fresh === null) return 'Сохранить как новую запись';
      return action.conflict?.fresh ? 'Сохранить мои правки' : label;
    },
  };
}

/** Takes the other device's values for all members that the user hasn't changed. */
function withFresh<Entry extends object>(value: Entry, base: Entry | null, fresh: Entry): Entry {
  const merged = { ...fresh };
  for (const field of Object.keys(fresh) as (keyof Entry)[]) {
    if (!base || JSON.stringify(value[field]) !== JSON.stringify(base[field])) merged[field] = value[field];
  }
  return merged;
}
