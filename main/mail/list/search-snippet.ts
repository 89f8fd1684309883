import type { MailAddress } from '../../../shared/mail/message.ts';

const CONTEXT_BEFORE = 32;
const CONTEXT_AFTER = 88;

export const normalizeText = (text: unknown): string =>
  String(text ?? '')
    // macOS stores й and é as two characters.
    .normalize()
    // Most white space is already a single space, which isn't replaced, to save time.
    .replace(/\s{2,}|[^\S ]/g, ' ')
    .trim();

/** Matches the words of the query in order, with any white space between them. */
export function searchMatcher(query: unknown): RegExp | null {
  const words = normalizeText(query);
  if (words === '') return null;
  const literal = words.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
  return new RegExp(literal.replaceAll(' ', '\\s+'), 'iu');
}

type SearchedHeaders = { subject?: string; from?: Partial<MailAddress>; to?: Partial<MailAddress>[] };

export function headerMatches(message: SearchedHeaders, matcher: RegExp): boolean {
  const people = [message.from, ...(message.to ?? [])];
  const texts = [message.subject, ...people.flatMap((person) => [person?.name, person?.address])];
  return texts.some((text) => matcher.test(normalizeText(text)));
}

/** The text around the first match, or an empty text. */
export function matchSnippet(value: unknown, matcher: RegExp): string {
  const text = normalizeText(value);
  const match = matcher.exec(text);
  if (!match) return '';
  let start = Math.max(0, match.index - CONTEXT_BEFORE);
  let end = Math.min(text.length, match.index + match[0].length + CONTEXT_AFTER);
  if (start > 0 && /[\udc00-\udfff]/.test(text.charAt(start))) start -= 1;
  if (end < text.length && /[\ud800-\udbff]/.test(text.charAt(end - 1))) end += 1;
  return `${start > 0 ? '… ' : ''}${text.slice(start, end).trim()}${end < text.length ? ' …' : ''}`;
}
