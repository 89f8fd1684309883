/*
 * Turns the address book into the rows of its list and looks up single entries in it. Contacts and
 * groups are wrapped in one tagged type, so that callers can handle them alike and branch on
 * `kind`. Sorting depends on the book alone and is kept apart from the search filter.
 */
import type {
  AddressBook,
  AddressBookContact,
  AddressBookGroup,
} from '../../shared/contacts/address-book.ts';
import { memoizeLast } from '../kit/state/memoize.ts';

export type AddressBookTab = 'contacts' | 'groups';
export type AddressBookEntry =
  { kind: 'contact'; value: AddressBookContact } | { kind: 'group'; value: AddressBookGroup };

const russian = new Intl.Collator('ru');

export const contactLabel = ({ name, email }: Pick<AddressBookContact, 'name' | 'email'>) => name || email;

/** Sorted once per book, because comparing thousands of names takes long. */
const sortedContacts = memoizeLast((book: AddressBook): AddressBookEntry[] =>
  book.contacts
    .toSorted((one, other) => russian.compare(contactLabel(one), contactLabel(other)))
    .map((value) => ({ kind: 'contact', value })),
);
/**
 * `toSorted` copies the array, so the book keeps its own order, on which `memberAddresses` relies.
 */
const sortedGroups = memoizeLast((book: AddressBook): AddressBookEntry[] =>
  book.groups
    .toSorted((one, other) => russian.compare(one.name, other.name))
    .map((value) => ({ kind: 'group', value })),
);

/** Contacts or groups that match the search, in alphabetical order. */
export function listAddressBookEntries(
  book: AddressBook,
  tab: AddressBookTab,
  query: string,
): AddressBookEntry[] {
  // A blank query becomes an empty string, which any name includes, so the whole tab is listed.
  const wanted = query.trim().toLowerCase();
  const holds = (text: string) => text.toLowerCase().includes(wanted);
  const entries = tab === 'contacts' ? sortedContacts(book) : sortedGroups(book);
  return entries.filter(({ kind, value }) => holds(value.name) || (kind === 'contact' && holds(value.email)));
}

/**
 * Compares ids, so the result is the version in the given book, not the one passed in. It is
 * undefined if the entry is gone.
 */
export function findEntry(
  book: AddressBook,
  { kind, value }: AddressBookEntry,
): AddressBookEntry | undefined {
  const contact = kind === 'contact' && book.contacts.find(({ id }) => id === value.id);
  if (contact) return { kind: 'contact', value: contact };
  const group = kind === 'group' && book.groups.find(({ id }) => id === value.id);
  return group ? { kind: 'group', value: group } : undefined;
}

/** The name used in the labels of the entry's buttons. */
export const addressBookEntryLabel = ({ kind, value }: AddressBookEntry) =>
  kind === 'contact' ? value.email : value.name;

/** In the order of the contacts in the book. */
export function memberAddresses({ contacts }: AddressBook, { contactIds }: AddressBookGroup): string[] {
  // Ids without a contact in the book are dropped.
  const members = new Set(contactIds);
  return contacts.filter(({ id }) => members.has(id)).map(({ email }) => email);
}
