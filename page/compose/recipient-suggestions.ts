import { tidyAddresses } from '../../shared/mail/mail-address.ts';

const MAX_SUGGESTIONS = 12;

type Suggestion = {
  address: string;
  /** The field's whole text if this address is taken. */
  value: string;
};

/** Returns the remembered addresses that match the text after the last separator; none if it is complete. */
export function recipientSuggestions(value: string, remembered: readonly string[]): Suggestion[] {
  const cut = Math.max(value.lastIndexOf(','), value.lastIndexOf(';')) + 1;
  const head = value.slice(0, cut);
  const tail = value.slice(cut);
  const wanted = tail.trim().toLowerCase();
  const blanks = /^\s*/.exec(tail)?.[0] ?? '';
  const entered = new Set(
    head
      .toLowerCase()
      .split(/[,;]/)
      .map((address) => address.trim()),
  );
  if (remembered.some((address) => address.toLowerCase() === wanted)) return [];
  return remembered
    .filter((address) => !entered.has(address.toLowerCase()) && address.toLowerCase().includes(wanted))
    .slice(0, MAX_SUGGESTIONS)
    .map((address) => ({ address, value: head + blanks + address }));
}

const NAMED_ADDRESS = /(^|[,;])(?=(\s*))\2(?:"[^"]*"|[^,;<>"])*<([^\s<>]+@[^\s<>]+)>/g;

const ENTRY = /(?! )[^,;]+/g;

/** Removes names from pasted addresses, as in `Анна <anna@example.org>` or in a neighbouring table cell. */
export const withoutNames = (pasted: string) =>
  pasted
    .replace(NAMED_ADDRESS, '$1$2$3')
    .replace(ENTRY, (row) => row.split('\t').find((cell) => cell.includes('@')) ?? row);

/** Turns a column of addresses copied from a table, which ends with a line break, into a list. */
export const inOneLine = (text: string) =>
  tidyAddresses(text)
    .replace(/[\r\n]\s*$/, '')
    .replaceAll(/\s*[\r\n]+\s*/g, ', ');

/** Returns whether an address has been begun after the last separator. */
export const hasBegun = (value: string) => /[^\s,;]\s*$/.test(value);

/** Text typed after a suggestion was taken begins the next address, so a separator is added. A space alone doesn't. */
export function afterPicked(picked: string, value: string): string {
  const typed = value.startsWith(picked) ? value.slice(picked.length).trimStart() : '';
  return typed === '' || /^[,;]/.test(typed) ? value : `${picked}, ${typed}`;
}
