import { composed } from '../../../shared/text.ts';
import { badFormat, isTooMuch, tooMuch } from './import-failure.ts';

/** A name and its addresses. Undefined stands for an invalid address. */
export type ContactRecord = { name: string; emails: (string | undefined)[] };

const CSV_MAX_COLUMNS = 256;
/** Longer than any known header. */
const MAX_HEADER_LENGTH = 200;

/** The headers for each part of a name, best first. */
const contactHeaderSynonyms = {
  full: ['name', 'full name', 'display name', 'полное имя', 'отображаемое имя', 'имя и фамилия', 'фио'],
  prefix: ['name prefix', 'title', 'обращение'],
  first: ['first name', 'given name', 'имя'],
  middle: ['middle name', 'additional name', 'отчество', 'второе имя'],
  last: ['last name', 'family name', 'surname', 'фамилия'],
  suffix: ['name suffix', 'suffix', 'суффикс'],
  fallback: ['file as', 'nickname', 'display as', 'email display name', 'прозвище'],
};
const ENGLISH_EMAIL = /^email(?: \d+)?(?: (?:address|value))?$/;
const RUSSIAN_EMAIL =
  /^(?:(?:адрес )?(?:электронная почта|электронной почты|эл почта|эл почты)|электронный адрес)(?: \d+)?(?: (?:адрес|значение))?$/;

export function* readCsvContacts(text: string): Generator<ContactRecord> {
  const { rows, headers, emailColumns } = detectCsvLayout(text);
  const columnsOf = (names: readonly string[]) =>
    names.map((name) => headers.indexOf(name)).filter((column) => column >= 0);
  const columns = Object.fromEntries(
    Object.entries(contactHeaderSynonyms).map(([part, names]) => [part, columnsOf(names)]),
  ) as Record<keyof typeof contactHeaderSynonyms, number[]>;

  for (const row of rows) {
    if (row.slice(headers.length).some((cell) => cell.trim() !== '')) {
      yield { name: '', emails: [] };
      continue;
    }
    const value = (part: keyof typeof contactHeaderSynonyms) =>
      columns[part].map((column) => row[column]?.trim() ?? '').find((cell) => cell !== '') ?? '';
    const parts = (['prefix', 'first', 'middle', 'last', 'suffix'] as const).map(value).filter(Boolean);
    yield {
      name: value('full') || parts.join(' ') || value('fallback'),
      emails: emailColumns.map((column) => row[column] ?? ''),
    };
  }
}

/** The separator depends on the country, so the one that yields a column of addresses is used. */
function detectCsvLayout(text: string) {
  let limit: unknown;
  for (const separator of [',', ';']) {
    try {
      const rows = readCsvRows(text, separator);
      const first = rows.next();
      const headers = first.done ? [] : first.value.map(normalizeContactHeader);
      const emailColumns = headers.flatMap((header, column) => (isEmailHeader(header) ? [column] : []));
      if (emailColumns.length > 0) return { rows, headers, emailColumns };
    } catch (error) {
      if (isTooMuch(error)) limit ??= error;
    }
  }
  throw limit ?? badFormat();
}

function* readCsvRows(text: string, separator: string): Generator<string[]> {
  let row: string[] = [];
  for (let position = 0; position < text.length || row.length > 0; ) {
    const { value, end } = readField(text, position, separator);
    row.push(value);
    if (row.length > CSV_MAX_COLUMNS) throw tooMuch();
    position = end + 1;
    if (text[end] === separator) continue;
    if (text[end] === '\r' && text[position] === '\n') position += 1;
    else if (end < text.length && text[end] !== '\r' && text[end] !== '\n') throw badFormat();
    if (row.some((cell) => cell.trim() !== '')) yield row;
    row = [];
  }
}

function readField(text: string, start: number, separator: string): { value: string; end: number } {
  if (text[start] !== '"') {
    let end = start;
    while (end < text.length && text[end] !== separator && text[end] !== '\r' && text[end] !== '\n') {
      if (text[end] === '"') throw badFormat();
      end += 1;
    }
    return { value: text.slice(start, end), end };
  }
  let end = text.indexOf('"', start + 1);
  while (end >= 0 && text[end + 1] === '"') end = text.indexOf('"', end + 2);
  if (end < 0) throw badFormat();
  const value = text.slice(start + 1, end).replaceAll('""', '"');
  end += 1;
  while (text[end] === ' ' || text[end] === '\t') end += 1;
  return { value, end };
}

/** Makes spellings such as "E-mail 1 - Value", "e_mail1 value" and "EMAIL.1 Value" equal. */
function normalizeContactHeader(header: string): string {
  return composed(header, MAX_HEADER_LENGTH, 'NFKC')
    .toLowerCase()
    .replace(/[-\u2010\u2011\u2013\u2014_.]/g, ' ')
    .trim()
    .replace(/\s+/g, ' ')
    .replace(/^e mail(?= |\d|$)/, 'email')
    .replace(/^email(?=\d)/, 'email ');
}

const isEmailHeader = (header: string) => ENGLISH_EMAIL.test(header) || RUSSIAN_EMAIL.test(header);
