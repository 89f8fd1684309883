/*
 * Checks the address book rules on plain in-memory holders: merging between devices, repeated
 * requests, group membership, imports and the address format. Tests that need a book start from an
 * empty holder and change it call by call, so the order of the lines matters.
 */
import { expect, test } from 'vitest';
import type { AddressBookContact } from './address-book.ts';
import { applyAddressBookChange, applyAddressBookImport, readAddressBook } from './address-book.ts';
import { normalizeAddressBookContactFields } from './contact-fields.ts';

/**
 * Pads the number to twelve digits, so ids are valid lower-case UUIDs and sort in the order of
 * their numbers.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const anna: AddressBookContact = { id: id(1), name: 'Анна', email: 'anna@example.org' };
const boris: AddressBookContact = { id: id(2), name: 'Борис', email: 'boris@example.org' };
const syncOwner = 'u1';
const save = (holder: object, contact: AddressBookContact, base: AddressBookContact | null = null) =>
  applyAddressBookChange(holder, { kind: 'save-contact', syncOwner, contact, base });
const remove = (holder: object, base: AddressBookContact) =>
  applyAddressBookChange(holder, { kind: 'delete-contact', syncOwner, base });
const CONFLICT = expect.objectContaining({ code: 'ADDRESS_BOOK_CONFLICT' });
const INVALID = expect.objectContaining({ code: 'ADDRESS_BOOK_INVALID' });

test('if two devices edit a contact, different fields are merged, and the same field is a conflict', () => {
  const holder = {};
  save(holder, anna);
  save(holder, { ...anna, name: 'Анна Белова' }, anna);
  // This device still has the old name in its base. Its name equals that base and counts as
  // untouched, so the newer name survives beside the new address.
  expect(save(holder, { ...anna, email: 'belova@example.org' }, anna).contacts).toEqual([
    { id: anna.id, name: 'Анна Белова', email: 'belova@example.org' },
  ]);
  // A deep copy is needed because the holder is changed in place; a plain reference would be
  // compared with itself.
  const before = structuredClone(holder);
  expect(() => save(holder, { ...anna, name: 'Аня' }, anna)).toThrow(CONFLICT);
  expect(() => remove(holder, anna)).toThrow(CONFLICT);
  expect(holder).toEqual(before);
});

test("a repeated creation or deletion changes nothing, and deleted contacts don't return", () => {
  const holder = {};
  save(holder, anna);
  save(holder, anna);
  remove(holder, anna);
  expect(remove(holder, anna).contacts).toEqual([]);
  // The id is now among the deleted ones, so even an exact repeat of the creation is refused.
  expect(() => save(holder, anna)).toThrow(CONFLICT);
  expect(() => save(holder, { ...anna, name: 'Аня' }, anna)).toThrow(CONFLICT);
});

test('a deleted contact leaves all groups, and groups accept only existing contacts', () => {
  const holder = {};
  save(holder, anna);
  save(holder, boris);
  const group = { id: id(3), name: 'Редакция', contactIds: [boris.id, anna.id] };
  const saveGroup = (value: object) =>
    applyAddressBookChange(holder, { kind: 'save-group', syncOwner, group: value, base: null });
  // Members come back sorted by id, whatever order was sent.
  expect(saveGroup(group).groups[0]?.contactIds).toEqual([anna.id, boris.id]);
  expect(remove(holder, boris).groups[0]?.contactIds).toEqual([anna.id]);
  // The group still names the deleted Boris.
  expect(() => saveGroup({ ...group, id: id(4), name: 'Новая' })).toThrow(CONFLICT);
  // Group names must differ even when letter case is ignored.
  expect(() => saveGroup({ ...group, id: id(4), name: 'РЕДАКЦИЯ', contactIds: [] })).toThrow(INVALID);
});

test('an import adds only new addresses, ignoring letter case, and either all or none of them', () => {
  const holder = {};
  save(holder, anna);
  const row = (email: string) => ({ name: '', email });
  const bring = (...contacts: object[]) => applyAddressBookImport(holder, { syncOwner, contacts });
  expect(bring(row('ANNA@example.org'), row('c@example.org'), row('C@example.org'))).toMatchObject({
    added: 1,
    duplicates: 2,
  });
  // The first row is valid, but the error in the second comes before anything is stored.
  expect(() => bring(row('d@example.org'), row('кто-то'))).toThrow(INVALID);
  // The row count is just within the import limit, so the size in bytes must be what fails: 60
  // Cyrillic letters take 120 bytes, and 3000 such names alone take 360,000.
  const many = Array.from({ length: 3000 }, (_, index) => ({
    name: 'я'.repeat(60),
    email: `${index}@example.org`,
  }));
  expect(() => bring(...many)).toThrow(expect.objectContaining({ code: 'ADDRESS_BOOK_LIMIT' }));
  expect(readAddressBook(holder).contacts).toHaveLength(2);
});

// The two long cases sit on either side of the 320-byte limit: 157 × 2 + 5 = 319 bytes passes, 158
// × 2 + 5 = 321 doesn't. The tab case fails because control characters are looked for before
// trimming.
test.each([
  ['a@b.ru', true],
  ['a@b', false],
  ['a@.ru', false],
  ['a b@c.ru', false],
  ['a@b.ru\t', false],
  [`${'я'.repeat(157)}@b.ru`, true],
  [`${'я'.repeat(158)}@b.ru`, false],
  [`a@${'.'.repeat(200_000)}`, false],
])('%.20s is an address: %s', (email, isAddress) => {
  const read = () => normalizeAddressBookContactFields({ name: ' Анна ', email });
  if (isAddress) expect(read()).toEqual({ name: 'Анна', email });
  else expect(read).toThrow(INVALID);
});
