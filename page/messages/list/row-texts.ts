import type { MailAddress, MessageSummary } from '../../../shared/mail/message.ts';
import { buildSearchSnippet, searchHitRanges } from '../../kit/lists/search-hits.ts';
import { senderNameOf } from '../../model/sender-name.ts';

type ShownSender = { text: string; tooltip?: string };

/** The sender's name, or the address if only that matches the search. */
export function shownSender(from: MailAddress, ...queries: string[]): ShownSender {
  const { name, address } = from;
  const text = senderNameOf(from);
  const isFoundBy = (query: string) =>
    searchHitRanges(address, query).length > 0 && searchHitRanges(text, query).length === 0;
  return queries.some(isFoundBy) ? { text: address, tooltip: `${name} <${address}>` } : { text };
}

/** Shown for letters without text, for example when only a file was sent. */
export const NO_TEXT = 'В этом письме нет текстового содержимого.';

type ShownPreview = { text: string; isHit: boolean };

/** The text around the first match of the search, or the beginning of the letter. */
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
