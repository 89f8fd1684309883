import { isRecord } from '../records.ts';
import { composed } from '../text.ts';
import { addressBookError } from './address-book-error.ts';

export type ContactFields = { name: string; email: string };

/** The most people that one import may bring. */
export const maxAddressBookImportContacts = 3_000;

const MAX_NAME_LENGTH = 120;
const MAX_ADDRESS_BYTES = 320;
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;
const ADDRESS = /^[^\s@<>,;:"\\]+@[^\s@<>,;:"\\]+\.[^\s@<>,;:"\\]+$/;

/** Name and address as the book keeps them. */
export function normalizeAddressBookContactFields(value: unknown): ContactFields {
  const { name, email } = isRecord(value) ? value : {};
  const address = cleanText(email, MAX_ADDRESS_BYTES);
  // The length comes first: on a long text the pattern alone would take minutes.
  const isAddress =
    address.length <= MAX_ADDRESS_BYTES &&
    ADDRESS.test(address) &&
    new TextEncoder().encode(address).length <= MAX_ADDRESS_BYTES;
  if (!isAddress) throw addressBookError('ADDRESS_BOOK_INVALID');
  return { name: cleanName(name), email: address };
}

export function cleanName(value: unknown, required = false): string {
  const name = cleanText(value, MAX_NAME_LENGTH);
  if (name.length > MAX_NAME_LENGTH || (required && name === '')) {
    throw addressBookError('ADDRESS_BOOK_INVALID');
  }
  return name;
}

function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string' || CONTROL.test(value)) throw addressBookError('ADDRESS_BOOK_INVALID');
  return composed(value.trim(), maxLength);
}
