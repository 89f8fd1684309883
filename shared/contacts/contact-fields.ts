import { isRecord } from '../records.ts';
import { composed } from '../text.ts';
import { addressBookError } from './address-book-error.ts';

export type ContactFields = { name: string; email: string };

/** The maximum number of contacts in one import. */
export const maxAddressBookImportContacts = 3_000;

const MAX_NAME_LENGTH = 120;
const MAX_ADDRESS_BYTES = 320;
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/;
const ADDRESS = /^[^\s@<>,;:"\\]+@[^\s@<>,;:"\\]+\.[^\s@<>,;:"\\]+$/;

/** Returns name and address in the form in which the book stores them. */
export function normalizeAddressBookContactFields(value: unknown): ContactFields {
  const { name, email } = isRecord(value) ? value : {};
  const address = cleanText(email, MAX_ADDRESS_BYTES);
  // The length is checked first, because the pattern would take minutes on a long text.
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
