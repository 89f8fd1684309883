/*
 * Draws a contact or group as a row of a list, with a coloured chip unless the caller passes its
 * own mark. A group is coloured by its id, so renaming it keeps the colour.
 */
import { Users } from 'lucide-react';
import type { ReactNode } from 'react';
import { withoutDirectionMarks } from '../../shared/text.ts';
import { colorAt } from '../accounts/account-colors.ts';
import { Chip } from '../kit/controls/chip.tsx';
import { EntryRow } from '../kit/lists/entry-row.tsx';
import { type AddressBookEntry, contactLabel } from './book-entries.ts';

type Props = {
  entry: AddressBookEntry;
  /** The folder for new mail of the contact. */
  folder?: string | undefined;
  /** Replaces the initials. */
  mark?: ReactNode;
  actions?: ReactNode;
};

/** A contact or group in a list. */
export function BookEntry({ entry, folder, mark, actions }: Props) {
  const aside = folder && <span title={folder}>Папка · {folder}</span>;
  if (entry.kind === 'group') {
    const { id, name, contactIds } = entry.value;
    const chip = (
      <span className="chip" style={{ '--chip': colorOf(id) }} aria-hidden="true">
        <Users />
      </span>
    );
    return (
      <EntryRow
        mark={mark ?? chip}
        title={name}
        detail={`Контактов · ${contactIds.length}`}
        actions={actions}
      />
    );
  }
  // Both are stripped first, so the label, chip and colour don't depend on invisible marks.
  const email = withoutDirectionMarks(entry.value.email);
  const name = withoutDirectionMarks(entry.value.name);
  // Without a name the label is already the address, and the detail stays empty instead of
  // repeating it.
  const label = contactLabel({ name, email });
  return (
    <EntryRow
      mark={mark ?? <Chip name={label} color={colorOf(email.toLowerCase())} />}
      title={<span title={label}>{label}</span>}
      detail={name && email}
      aside={aside}
      actions={actions}
    />
  );
}

/** Derived from the address, so that a person always has the same colour. */
function colorOf(text: string): string {
  // Adds up the code points: "ab" gives 97 + 98 = 195, and so does "ba". Different texts can share
  // a colour.
  let sum = 0;
  for (const character of text) sum += character.codePointAt(0) ?? 0;
  return colorAt(sum);
}
