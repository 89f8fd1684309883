import { isAscii } from 'node:buffer';
import { TextDecoder } from 'node:util';
import type { MailAddress } from '../../../shared/mail/message.ts';
import { oneLine, withoutDirectionMarks, withoutGaps } from '../../../shared/text.ts';
import { readAddressList } from './address-list.ts';
import { decodeWords } from './encoded-words.ts';
import { decoderFor, isMostlyUtf8 } from './letter-charset.ts';

/** Enough for over a thousand recipients. Longer fields are cut, because reading them would block the process. */
const MAX_READ_LENGTH = 64 * 1024;
/** Includes the name of the time zone. */
const MAX_DATE_LENGTH = 200;

/** Names of time zones in hours from UTC. JavaScript itself only knows the American ones. */
const ZONES: Partial<Record<string, number>> = {
  ...{ WET: 0, WEST: 1, BST: 1, CET: 1, CEST: 2, MET: 1, MEST: 2, EET: 2, EEST: 3, MSK: 3, MSD: 4 },
  ...{ SAMT: 4, YEKT: 5, OMST: 6, NOVT: 7, KRAT: 7, IRKT: 8, YAKT: 9, VLAT: 10, MAGT: 11, PETT: 12, JST: 9 },
};

/** Header fields by lower-case name, each with its values in order. */
export type LetterHeader = ReadonlyMap<string, readonly string[]>;

/**
 * Parses the header. Fields that should have been encoded but aren't are read as UTF-8, else in the charset of the
 * letter's text, else in a guessed one.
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

export function fieldValue(header: LetterHeader, name: string): string {
  return header.get(name)?.[0] ?? '';
}

export function fieldText(header: LetterHeader, name: string): string {
  return shownText(decodeWords(fieldValue(header, name).slice(0, MAX_READ_LENGTH)));
}

/**
 * Numeric months are ambiguous between countries, so such dates are not guessed. Returns an invalid date if the field
 * can't be read.
 */
export function fieldDate(header: LetterHeader): Date {
  const text = fieldValue(header, 'date').slice(0, MAX_DATE_LENGTH);
  const isClear = /\d\s*-?[a-z]{3}|[a-z]{3,}\s+\d|\d{4}-\d\d-\d\d/i.test(text);
  if (!isClear) return new Date(Number.NaN);
  const withOffset = text.replace(/(?<=\d:\d\d ?)[a-z]{3,4}\b/i, (name) => {
    const hours = ZONES[name.toUpperCase()];
    return hours === undefined ? name : ` +${String(hours).padStart(2, '0')}00`;
  });
  return new Date(withOffset);
}

/**
 * Removes direction marks, because one at the end of a name could reverse the address shown beside it and fake
 * another sender.
 */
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

/** The first sender with a usable address. */
export function senderOf(header: LetterHeader): MailAddress {
  const people = fieldAddresses(header, 'from');
  return people.find(({ address }) => address !== '') ?? people[0] ?? { name: '', address: '' };
}

/** An address without a domain can't be used for a reply, but still tells who wrote. */
export function shownPerson(name: string, address: string): MailAddress {
  const isAddress = /^[^<>]+@[^\s@<>]+$/.test(address) && withoutDirectionMarks(address) === address;
  const said = name === address ? '' : name;
  return {
    name: shownText(said || (isAddress ? '' : address)).slice(0, 300),
    address: isAddress ? address.slice(0, 320) : '',
  };
}

/** Addresses must not be encoded. If one is, the decoded text is accepted only if it is a plain address. */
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
