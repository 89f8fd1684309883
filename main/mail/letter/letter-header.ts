import { isAscii } from 'node:buffer';
import { TextDecoder } from 'node:util';
import type { MailAddress } from '../../../shared/mail/message.ts';
import { oneLine, withoutDirectionMarks, withoutGaps } from '../../../shared/text.ts';
import { readAddressList } from './address-list.ts';
import { decodeWords } from './encoded-words.ts';
import { decoderFor, isMostlyUtf8 } from './letter-charset.ts';

/** Room for a thousand recipients and more. Longer fields are cut: reading them takes the whole process's time. */
const MAX_READ_LENGTH = 64 * 1024;
/** With the name of the time zone behind it. */
const MAX_DATE_LENGTH = 200;

/** The fields of a header by their names in small letters, each with all its values in order. */
export type LetterHeader = ReadonlyMap<string, readonly string[]>;

/**
 * Fields that their sender left unencoded, against all rules, are read as the letter's text is: as UTF-8, else in the
 * charset that the letter names for its text, else in one that is guessed.
 */
export function readHeader(section: Buffer | undefined, charset?: string | false): LetterHeader {
  const header = new Map<string, string[]>();
  const source = section?.toString('latin1') ?? '';
  const lines = source.replace(/\r?\n[ \t]/g, ' ').split(/\r?\n/);
  let legacy: TextDecoder | undefined;
  const decoded = (raw: string) => {
    if (!/[^\0-\x7f]/.test(raw)) return raw;
    const bytes = Buffer.from(raw, 'latin1');
    // The last character may be cut off.
    if (isMostlyUtf8(bytes)) return new TextDecoder().decode(bytes, { stream: true });
    legacy ??= decoderFor(lines.map((line) => Buffer.from(line, 'latin1')).filter(isLegacy), charset);
    return legacy.decode(bytes);
  };
  for (const line of lines) {
    const colon = line.indexOf(':');
    if (colon <= 0) continue;
    const name = line.slice(0, colon).trim().toLowerCase();
    const value = decoded(line.slice(colon + 1).trim());
    const values = header.get(name);
    if (values) values.push(value);
    else header.set(name, [value]);
  }
  return header;
}

const isLegacy = (bytes: Buffer) => !isAscii(bytes) && !isMostlyUtf8(bytes);

/** The first value of a field, as it was sent. */
export function fieldValue(header: LetterHeader, name: string): string {
  return header.get(name)?.[0] ?? '';
}

export function fieldText(header: LetterHeader, name: string): string {
  return shownText(decodeWords(fieldValue(header, name).slice(0, MAX_READ_LENGTH)));
}

/** With a number for the month, what comes first differs between countries. An invalid date when it can't be read. */
export function fieldDate(header: LetterHeader): Date {
  const text = fieldValue(header, 'date').slice(0, MAX_DATE_LENGTH);
  const isClear = /\d\s*-?[a-z]{3}|[a-z]{3,}\s+\d|\d{4}-\d\d-\d\d/i.test(text);
  return new Date(isClear ? text : Number.NaN);
}

/** A mark at the end of a name would turn round the address that is shown beside it: another sender's, to the eye. */
export const shownText = (text: string) => oneLine(withoutGaps(withoutDirectionMarks(text)));

export function fieldAddresses(
  header: LetterHeader,
  name: string,
  maxLength = MAX_READ_LENGTH,
): MailAddress[] {
  return readAddressList(wholeAddresses(fieldValue(header, name), maxLength))
    .map(({ name, address }) =>
      shownPerson(decodeWords(name), plainAddress(address.replace(/^mailto:/i, ''))),
    )
    .filter(({ name, address }) => name !== '' || address !== '');
}

/** The first one whom an answer could reach. */
export function senderOf(header: LetterHeader): MailAddress {
  const people = fieldAddresses(header, 'from');
  return people.find(({ address }) => address !== '') ?? people[0] ?? { name: '', address: '' };
}

/** What has no domain can't be written to. It still tells who wrote. */
export function shownPerson(name: string, address: string): MailAddress {
  const isAddress = /^[^<>]+@[^\s@<>]+$/.test(address) && withoutDirectionMarks(address) === address;
  const said = name === address ? '' : name;
  return {
    name: shownText(said || (isAddress ? '' : address)).slice(0, 300),
    address: isAddress ? address.slice(0, 320) : '',
  };
}

/** No part of an address may be encoded. One that is all the same must not turn out to be anything but an address. */
function plainAddress(address: string): string {
  const decoded = decodeWords(address);
  if (decoded === address) return address;
  return /^[^\s@]+@[^\s@]+$/.test(decoded) && !decoded.includes('=?') ? decoded : '';
}

function wholeAddresses(value: string, maxLength: number): string {
  if (value.length <= maxLength) return value;
  const end = value.lastIndexOf(',', maxLength);
  return value.slice(0, end > 0 ? end : maxLength);
}
