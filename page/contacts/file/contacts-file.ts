import {
  type ContactFields,
  maxAddressBookImportContacts,
  normalizeAddressBookContactFields,
} from '../../../shared/contacts/contact-fields.ts';
import type { ContactImportPreview } from '../../../shared/contacts/contact-import.ts';
import { composed } from '../../../shared/text.ts';
import { readCsvContacts } from './csv-contacts.ts';
import { badEncoding, badFormat, tooMuch } from './import-failure.ts';
import { readVcardContacts } from './vcard-contacts.ts';

export const CONTACT_FILE_LIMITS = {
  maxBytes: 2 * 1024 * 1024,
  maxRecords: 3_000,
  maxContacts: maxAddressBookImportContacts,
};
const MAX_NAME_LENGTH = 120;

/** Reads the contacts from an exported address book, without duplicate addresses. */
export function parseContactsFile(bytes: Uint8Array, format?: 'csv' | 'vcard'): ContactImportPreview {
  const text = decodeContactsFile(bytes);
  const chosen = format ?? (/^\s*BEGIN:VCARD[\r\n]/i.test(text) ? 'vcard' : 'csv');
  if (chosen !== 'csv' && chosen !== 'vcard') throw badFormat();
  const known = new Set<string>();
  const contacts: ContactFields[] = [];
  let [records, skipped, duplicates] = [0, 0, 0];
  for (const { name, emails } of chosen === 'vcard' ? readVcardContacts(text) : readCsvContacts(text)) {
    records += 1;
    if (records > CONTACT_FILE_LIMITS.maxRecords) throw tooMuch();
    const given = emails.filter((email) => email === undefined || email.trim() !== '');
    if (given.length === 0) skipped += 1;
    const cleanName = cleanImportName(name);
    for (const email of given) {
      const contact = readContact(cleanName, email);
      const key = contact?.email.toLowerCase() ?? '';
      if (!contact) skipped += 1;
      else if (known.has(key)) duplicates += 1;
      else {
        if (contacts.length === CONTACT_FILE_LIMITS.maxContacts) throw tooMuch();
        known.add(key);
        contacts.push(contact);
      }
    }
  }
  return { format: chosen, contacts, skipped, duplicates };
}

function decodeContactsFile(bytes: Uint8Array): string {
  if (!(bytes instanceof Uint8Array)) throw badFormat();
  if (bytes.length > CONTACT_FILE_LIMITS.maxBytes) throw tooMuch();
  let text: string;
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw badEncoding();
  }
  if (text.includes('\0')) throw badEncoding();
  return text;
}

function readContact(name: string, email: string | undefined): ContactFields | undefined {
  try {
    return normalizeAddressBookContactFields({ name, email: cleanImportEmail(email) });
  } catch {
    return undefined;
  }
}

function cleanImportName(name: string): string {
  const line = name
    .replace(/[\t\r\n]+/g, ' ')
    .replace(/[\u0000-\u001f\u007f-\u009f]/g, '')
    .trim();
  const clean = composed(line, MAX_NAME_LENGTH).slice(0, MAX_NAME_LENGTH);
  // Removes half of an emoji at the cut.
  return clean.replace(/[\ud800-\udbff]$/, '').trimEnd();
}

function cleanImportEmail(email = ''): string {
  const address = email.trim();
  if (!/^mailto:/i.test(address)) return address;
  return /[?#]/.test(address) ? '' : address.slice('mailto:'.length);
}
