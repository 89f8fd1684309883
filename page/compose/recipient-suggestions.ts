import { withoutUnseenSigns } from '../../shared/mail/mail-address.ts';

const MAX_SUGGESTIONS = 12;

type Suggestion = {
  address: string;
  /** The whole field once this address is picked. */
  value: string;
};

/** The remembered addresses that fit what is being typed after the last separator; none once one of them is complete. */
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

const NAMED_ADDRESS = /(^|[,;])(?=(\s*))\2(?:"[^"]*"|[^,;<>"])*<(?:mailto:)?([^\s<>]+@[^\s<>]+)>/g;

const ENTRY = /(?! )[^,;]+/g;

/** Other programs copy an address with the name of its owner: `Анна <anna@example.org>`, or in a table beside it. */
export const withoutNames = (pasted: string) =>
  pasted
    .replace(NAMED_ADDRESS, '$1$2$3')
    .replace(ENTRY, (row) => row.split('\t').find((cell) => cell.includes('@')) ?? row);

/** A column of addresses from a table, which ends with a line break, becomes a list. */
export const inOneLine = (text: string) =>
  withoutUnseenSigns(text)
    .replace(/[\r\n]\s*$/, '')
    .replaceAll(/\s*[\r\n]+\s*/g, ', ');

/** Whether an address has been begun after the last separator. */
export const hasBegun = (value: string) => /[^\s,;]\s*$/.test(value);

/** The field after something was typed behind a picked address: that begins the next one. A blank alone does not. */
export function afterPicked(picked: string, value: string): string {
  const typed = value.startsWith(picked) ? value.slice(picked.length).trimStart() : '';
  return typed === '' || /^[,;]/.test(typed) ? value : `${picked}, ${typed}`;
}
