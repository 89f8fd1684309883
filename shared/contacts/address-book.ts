/*
 * Keeps the address book inside a settings object and applies edits, deletions and imports to it.
 * A write loads and validates a fresh copy of the book, changes that copy and puts it back through
 * `store`, so input that throws on the way leaves the holder as it was. Edits carry the entry as
 * it was when editing began, which lets `saveEntry` merge field by field and `deleteEntry` notice
 * a newer version. Malformed data, outdated edits and an oversized book have separate error codes.
 */
import { hasOnly, isRecord, type JsonRecord } from '../records.ts';
import { isIdentifier, isLowerCaseUuid } from '../text.ts';
import { addressBookError } from './address-book-error.ts';
import {
  type ContactFields,
  cleanName,
  maxAddressBookImportContacts,
  normalizeAddressBookContactFields,
} from './contact-fields.ts';

export type AddressBookContact = ContactFields & { id: string };
export type AddressBookGroup = { id: string; name: string; contactIds: string[] };
/** The contacts shared by all devices of one sync user. */
export type AddressBook = { contacts: AddressBookContact[]; groups: AddressBookGroup[] };

/** `base` is the entry as it was when editing began; null for a new one. */
export type AddressBookChange = { syncOwner: string } & (
  | { kind: 'save-contact'; contact: AddressBookContact; base: AddressBookContact | null }
  | { kind: 'delete-contact'; base: AddressBookContact }
  | { kind: 'save-group'; group: AddressBookGroup; base: AddressBookGroup | null }
  | { kind: 'delete-group'; base: AddressBookGroup }
);
export type AddressBookImportResult = { book: AddressBook; added: number; duplicates: number };

/** The part of the shared settings with the address book. All devices and the browser version use these rules. */
type BookHolder = { addressBook?: unknown };
/** Ids of deleted entries are kept for good, so that an old change repeated late doesn't restore them. */
type StoredBook = AddressBook & { deletedIds: string[] };
type Entry = AddressBookContact | AddressBookGroup;

const maxGroupMembers = 100;
/**
 * Compared with the UTF-8 length of the JSON text, which includes the ids of deleted entries. A
 * Cyrillic letter counts as two bytes.
 */
const maxBookBytes = 256 * 1024;

export function readAddressBook(holder: BookHolder): AddressBook {
  return publicBook(loadBook(holder));
}

/** Applies a user's change to the newest book. Edits of different fields on different devices are merged. */
export function applyAddressBookChange(holder: BookHolder, change: unknown): AddressBook {
  if (!isRecord(change) || !isIdentifier(change.syncOwner)) throw invalid();
  const book = loadBook(holder);
  const { kind, base } = change;
  if (kind === 'save-contact') {
    requireMembers(change, ['kind', 'syncOwner', 'contact', 'base']);
    const contact = readContact(change.contact);
    // Only an explicit null marks a new entry. A missing base goes to `readContact` as undefined
    // and is refused as invalid.
    saveEntry(book.contacts, contact, base === null ? null : readContact(base), book.deletedIds);
  } else if (kind === 'delete-contact') {
    requireMembers(change, ['kind', 'syncOwner', 'base']);
    const contact = readContact(base);
    deleteEntry(book.contacts, contact, book.deletedIds);
    // Groups must drop the contact in the same change, or `requireSound` would refuse the book for
    // naming an unknown member.
    for (const group of book.groups) group.contactIds = group.contactIds.filter((id) => id !== contact.id);
  } else if (kind === 'save-group') {
    requireMembers(change, ['kind', 'syncOwner', 'group', 'base']);
    const group = readGroup(change.group);
    const known = new Set(book.contacts.map(({ id }) => id));
    // A member may have been deleted on another device meanwhile.
    if (!group.contactIds.every((id) => known.has(id))) throw addressBookError('ADDRESS_BOOK_CONFLICT');
    saveEntry(book.groups, group, base === null ? null : readGroup(base), book.deletedIds);
  } else if (kind === 'delete-group') {
    requireMembers(change, ['kind', 'syncOwner', 'base']);
    deleteEntry(book.groups, readGroup(base), book.deletedIds);
  } else throw invalid();
  return store(holder, book);
}

/** Adds contacts whose addresses are not in the book yet. Existing contacts never change. */
export function applyAddressBookImport(holder: BookHolder, input: unknown): AddressBookImportResult {
  if (!isRecord(input) || !isIdentifier(input.syncOwner)) throw invalid();
  requireMembers(input, ['syncOwner', 'contacts']);
  const { contacts } = input;
  if (!Array.isArray(contacts) || contacts.length > maxAddressBookImportContacts) throw invalid();
  const book = loadBook(holder);
  // Letter case is ignored only for comparing; the book keeps the address with the case it was
  // given.
  const known = new Set(book.contacts.map(({ email }) => email.toLowerCase()));
  let added = 0;
  for (const row of contacts) {
    if (!isRecord(row)) throw invalid();
    requireMembers(row, ['name', 'email']);
    const fields = normalizeAddressBookContactFields(row);
    const key = fields.email.toLowerCase();
    if (known.has(key)) continue;
    known.add(key);
    book.contacts.push({ id: crypto.randomUUID(), ...fields });
    added += 1;
  }
  // Without new contacts the holder isn't written at all.
  const result = added > 0 ? store(holder, book) : publicBook(book);
  return { book: result, added, duplicates: contacts.length - added };
}

const invalid = () => addressBookError('ADDRESS_BOOK_INVALID');
const publicBook = ({ contacts, groups }: StoredBook): AddressBook => ({ contacts, groups });

/**
 * Builds new arrays and entries instead of handing out the stored ones, so callers may change the
 * result freely before `store`. A holder without a book gives an empty one, while a damaged book
 * throws and is never replaced by an empty one.
 */
function loadBook(holder: BookHolder): StoredBook {
  if (!Object.hasOwn(holder, 'addressBook') || holder.addressBook === undefined) {
    return { contacts: [], groups: [], deletedIds: [] };
  }
  const stored = holder.addressBook;
  if (!isRecord(stored)) throw invalid();
  requireMembers(stored, ['contacts', 'groups', 'deletedIds']);
  const { contacts, groups, deletedIds = [] } = stored;
  if (!Array.isArray(contacts) || !Array.isArray(groups) || !Array.isArray(deletedIds)) throw invalid();
  // Comes before the entries are read one by one, so an oversized book fails with the limit error
  // without that work.
  requireSize(stored);
  if (!deletedIds.every(isLowerCaseUuid)) throw invalid();
  const book = {
    contacts: contacts.map(readContact),
    groups: groups.map(readGroup),
    deletedIds: [...deletedIds],
  };
  requireSound(book);
  return book;
}

/**
 * The only place that writes to the holder. Both checks come before the assignment, so a refused
 * book leaves the previous one in place.
 */
function store(holder: BookHolder, book: StoredBook): AddressBook {
  requireSound(book);
  const { contacts, groups, deletedIds } = book;
  const stored = { contacts, groups, deletedIds };
  requireSize(stored);
  holder.addressBook = stored;
  return publicBook(book);
}

function requireSize(book: object): void {
  if (new TextEncoder().encode(JSON.stringify(book)).length > maxBookBytes) {
    throw addressBookError('ADDRESS_BOOK_LIMIT');
  }
}

/**
 * Checks the rules that span several entries. Contacts, groups and deleted entries share one set
 * of ids, so a group can't take a contact's id and a deleted id can't be in use again. Addresses
 * and group names are unique regardless of letter case, and groups may name only contacts in the
 * book.
 */
function requireSound({ contacts, groups, deletedIds }: StoredBook): void {
  const areDifferent = (values: readonly string[]) => new Set(values).size === values.length;
  const known = new Set(contacts.map(({ id }) => id));
  const isSound =
    areDifferent([...contacts, ...groups].map(({ id }) => id).concat(deletedIds)) &&
    areDifferent(contacts.map(({ email }) => email.toLowerCase())) &&
    areDifferent(groups.map(({ name }) => name.toLowerCase())) &&
    groups.every(({ contactIds }) => contactIds.every((id) => known.has(id)));
  if (!isSound) throw invalid();
}

function readContact(value: unknown): AddressBookContact {
  if (!isRecord(value) || !isLowerCaseUuid(value.id)) throw invalid();
  requireMembers(value, ['id', 'name', 'email']);
  return { id: value.id, ...normalizeAddressBookContactFields(value) };
}

function readGroup(value: unknown): AddressBookGroup {
  if (!isRecord(value) || !isLowerCaseUuid(value.id)) throw invalid();
  requireMembers(value, ['id', 'name', 'contactIds']);
  const { id, contactIds } = value;
  const isList =
    Array.isArray(contactIds) && contactIds.length <= maxGroupMembers && contactIds.every(isLowerCaseUuid);
  // A member listed twice makes the set smaller than the list and the group invalid.
  if (!isList || new Set(contactIds).size < contactIds.length) throw invalid();
  // Sorting gives equal member lists equal JSON, which `sameField` relies on. Otherwise a mere
  // change of order would look like an edit and could cause a conflict.
  return { id, name: cleanName(value.name, true), contactIds: contactIds.toSorted() };
}

function requireMembers(record: JsonRecord, names: readonly string[]): void {
  if (!hasOnly(record, names)) throw invalid();
}

/**
 * Compares JSON text, so it works for strings and for the member list alike, but array order
 * matters.
 */
const sameField = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
const fieldsOf = (entry: Entry) => Object.keys(entry) as (keyof Entry)[];
const sameEntry = (one: Entry, other: Entry) =>
  fieldsOf(one).every((field) => sameField(one[field], other[field]));

/**
 * Creates an entry if `base` is null, otherwise merges the edit into the current one. It changes
 * `entries` in place; rules between entries are left to `requireSound`.
 */
function saveEntry<Kind extends Entry>(
  entries: Kind[],
  value: Kind,
  base: Kind | null,
  deletedIds: readonly string[],
): void {
  const index = entries.findIndex(({ id }) => id === value.id);
  const current = entries[index];
  if (!base) {
    // The same entry is created again if the answer to the first request was lost.
    if (current && sameEntry(current, value)) return;
    if (current || deletedIds.includes(value.id)) throw addressBookError('ADDRESS_BOOK_CONFLICT');
    entries.push(value);
    return;
  }
  if (base.id !== value.id) throw invalid();
  // The entry was deleted after editing began, and an edit must not bring it back.
  if (!current) throw addressBookError('ADDRESS_BOOK_CONFLICT');
  const merged = { ...current };
  for (const field of Object.keys(value) as (keyof Kind)[]) {
    // The user left this field alone, so the current value stays, even if it is newer than the
    // base.
    if (sameField(value[field], base[field])) continue;
    // An edited field may be written if nobody else changed it, or if the other change led to the
    // same value. With base "Анна", current "Анна Белова" and new "Аня", neither holds, and the
    // edit is a conflict. A group's member list counts as one field, so two different edits of it
    // also conflict.
    const isFree = sameField(current[field], base[field]) || sameField(current[field], value[field]);
    if (!isFree) throw addressBookError('ADDRESS_BOOK_CONFLICT');
    merged[field] = value[field];
  }
  entries[index] = merged;
}

function deleteEntry(entries: Entry[], base: Entry, deletedIds: string[]): void {
  const index = entries.findIndex(({ id }) => id === base.id);
  const current = entries[index];
  // A repeated deletion succeeds quietly. An id that is neither in the book nor among the deleted
  // ones is a conflict.
  if (!current && deletedIds.includes(base.id)) return;
  if (!current || !sameEntry(current, base)) throw addressBookError('ADDRESS_BOOK_CONFLICT');
  entries.splice(index, 1);
  // Without this record, a late repeat of the creation would add the entry again.
  deletedIds.push(base.id);
}
