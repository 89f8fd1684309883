/*
 * Applies a list request's flags, filters and search text locally; they must all hold, and a
 * condition that the request leaves out lets the message through.
 */
import type { MailListQuery } from '../../shared/mail/listing.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { headerMatches, matchSnippet, searchMatcher } from '../mail/list/search-snippet.ts';

/** Returns true if a message that no server has listed matches the request, judged by its summary. */
export function messageMatches(message: MessageSummary, request: MailListQuery): boolean {
  const { filters = {}, exactSender, query } = request;
  const { from, preview } = message;
  // Days compare as strings and both bounds are inclusive: `2024-05-03` passes when `since` and
  // `until` are both that day.
  const day = message.date.slice(0, 10);
  const matcher = searchMatcher(query);
  return (
    flagsMatch(message, request) &&
    !(filters.attachmentsOnly && !message.hasAttachments) &&
    !(filters.since && day < filters.since) &&
    !(filters.until && day > filters.until) &&
    (!filters.from || `${from.name} ${from.address}`.toLowerCase().includes(filters.from.toLowerCase())) &&
    (!exactSender || normalized(from.address) === normalized(exactSender)) &&
    (!matcher || headerMatches(message, matcher) || matchSnippet(preview, matcher) !== '')
  );
}

export function flagsMatch({ read, starred }: MessageSummary, request: MailListQuery): boolean {
  return !(request.unreadOnly && read) && !(request.starredOnly && !starred);
}

/**
 * Lets `exactSender` ignore case and outer spaces but still require the whole address, whereas
 * `filters.from` accepts any part of name or address.
 */
function normalized(address: string): string {
  return address.trim().toLowerCase();
}
