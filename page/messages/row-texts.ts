import type { MailAddress, MessageSummary } from '../../shared/mail/message.ts';
import { buildSearchSnippet, searchHitRanges } from '../kit/search-hits.ts';
import { senderNameOf } from '../model/sender-name.ts';

type ShownSender = { text: string; tooltip?: string };

/** The sender's name, or the address when that is what the search found. */
export function shownSender(from: MailAddress, ...queries: string[]): ShownSender {
  const { name, address } = from;
  const text = senderNameOf(from);
  const isFoundBy = (query: string) =>
    searchHitRanges(address, query).length > 0 && searchHitRanges(text, query).length === 0;
  return queries.some(isFoundBy) ? { text: address, tooltip: `${name} <${address}>` } : { text };
}

/** What stands in the place of a letter's text when it has none, as when somebody only sends a file. */
export const NO_TEXT = 'В этом письме нет текстового содержимого.';

type ShownPreview = { text: string; isHit: boolean };

/** The place in the letter that the search found, else its beginning. */
export function shownPreview(
  message: MessageSummary & { text?: string },
  query: string,
  compact: boolean,
): ShownPreview | undefined {
  const hit = query && (hitInText(message, query) || hitInRecipients(message, query));
  if (hit) return { text: hit, isHit: true };
  if (compact) return undefined;
  const text = message.preview || (message.text === '' ? NO_TEXT : 'Откройте письмо, чтобы прочитать');
  return { text, isHit: false };
}

function hitInText(
  { searchSnippet, preview, text }: MessageSummary & { text?: string },
  query: string,
): string | undefined {
  return (
    buildSearchSnippet(searchSnippet, query) ??
    buildSearchSnippet(preview, query) ??
    buildSearchSnippet(text, query)
  );
}

function hitInRecipients({ to }: MessageSummary, query: string): string | undefined {
  for (const { name, address } of to) {
    const snippet = buildSearchSnippet(name, query) ?? buildSearchSnippet(address, query);
    if (snippet) return `Кому: ${snippet}`;
  }
  return undefined;
}
