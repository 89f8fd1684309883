import type { ContactRecord } from './csv-contacts.ts';
import { badFormat } from './import-failure.ts';

type Property = { name: string /** Undefined when its encoding is not read. */; value: string | undefined };
type Card = { version?: string; fullName: string; structuredName: string; emails: (string | undefined)[] };

const PROPERTY = /^(?:[A-Za-z0-9-]+\.)?([A-Za-z0-9-]+)(?=[;:])/;
/** Longer values are skipped, because no name or address is that long. */
const MAX_VALUE_LENGTH = 16 * 1024;
const VCARD_PROPERTIES = ['VERSION', 'FN', 'N', 'EMAIL'];

export function* readVcardContacts(text: string): Generator<ContactRecord> {
  let card: Card | undefined;
  let isEmpty = true;
  for (const line of unfoldVcardLines(text)) {
    const mark = line.trim().toUpperCase();
    if (mark === '') continue;
    if (mark === 'BEGIN:VCARD') {
      if (card) throw badFormat();
      card = { fullName: '', structuredName: '', emails: [] };
    } else if (!card) throw badFormat();
    else if (mark === 'END:VCARD') {
      if (card.version !== '3.0' && card.version !== '4.0') throw badFormat();
      yield { name: card.fullName || card.structuredName, emails: card.emails };
      isEmpty = false;
      card = undefined;
    } else readProperty(card, parseVcardProperty(line));
  }
  if (card || isEmpty) throw badFormat();
}

function readProperty(card: Card, property: Property | undefined): void {
  if (!property) return;
  const { name, value } = property;
  if (name === 'VERSION') {
    if (card.version !== undefined || !value?.trim()) throw badFormat();
    card.version = value.trim();
  } else if (name === 'EMAIL') card.emails.push(value === undefined ? undefined : unescapeVcardText(value));
  else if (value !== undefined && name === 'FN') card.fullName ||= unescapeVcardText(value).trim();
  else if (value !== undefined) card.structuredName ||= vcardStructuredName(value);
}

/** Joins lines that continue after a line break and a space. */
function unfoldVcardLines(text: string): string[] {
  const lines: string[][] = [];
  for (const line of text.split(/\r\n|\r|\n/)) {
    if (!line.startsWith(' ') && !line.startsWith('\t')) lines.push([line]);
    else if (lines.length === 0) throw badFormat();
    else lines.at(-1)?.push(line.slice(1));
  }
  return lines.map((parts) => parts.join(''));
}

function parseVcardProperty(line: string): Property | undefined {
  const [prefix = '', given = ''] = PROPERTY.exec(line) ?? [];
  const name = given.toUpperCase();
  if (!VCARD_PROPERTIES.includes(name)) return undefined;
  let isQuoted = false;
  let colon = prefix.length;
  while (colon < line.length && (isQuoted || line[colon] !== ':')) {
    if (line[colon] === '"') isQuoted = !isQuoted;
    colon += 1;
  }
  if (colon === line.length) throw badFormat();
  const isReadable = parametersOf(line.slice(prefix.length, colon)).every(([parameter, value]) => {
    if (parameter === 'CHARSET') return value === 'UTF-8' || value === 'UTF8';
    return parameter !== 'ENCODING' || value === '8BIT' || value === '7BIT';
  });
  const value = line.slice(colon + 1).slice(0, MAX_VALUE_LENGTH);
  return { name, value: isReadable ? value : undefined };
}

const parametersOf = (text: string) =>
  [...text.matchAll(/;([^;=]+)=(?:"([^"]*)"|([^;]*))/g)].map(([, name = '', quoted, plain = '']) => [
    name.trim().toUpperCase(),
    (quoted ?? plain).trim().toUpperCase(),
  ]);

const unescapeVcardText = (value: string) =>
  value.replace(/\\([,;\\nN])/g, (_, character: string) =>
    character.toLowerCase() === 'n' ? '\n' : character,
  );

/** Converts family name, given name, further names, prefixes and suffixes to the usual order. */
function vcardStructuredName(value: string): string {
  const parts = [''];
  for (const [piece] of value.matchAll(/\\[\s\S]|;|[^\\;]+|\\/g)) {
    if (piece === ';') parts.push('');
    else parts[parts.length - 1] += piece;
  }
  const [family, given, additional, prefix, suffix] = parts;
  return [prefix, given, additional, family, suffix]
    .map((part = '') => unescapeVcardText(part).trim())
    .filter(Boolean)
    .join(' ');
}
