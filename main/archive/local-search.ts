import type { MessageSummary } from '../../shared/mail/message.ts';
import type { ArchivePage, ArchivePageOptions } from '../services/archive/mail-archive.ts';
import type { ListingOptions } from '../services/mail/mail-provider.ts';
import { headerMatches, matchSnippet, searchMatcher } from '../services/mail/search-snippet.ts';

const DEFAULT_LIMIT = 60;
const EXAMINED_AT_ONCE = 100;

type Filter = (summary: MessageSummary) => boolean;

/**
 * Decides for every stored message whether a listing shows it; undefined when it shows them all. The text of a message
 * is only read when nothing else of it matches the query.
 */
export function localMatch(
  options: ListingOptions,
  readText: (summary: MessageSummary) => Promise<string>,
): ((summary: MessageSummary) => Promise<boolean>) | undefined {
  const filters = summaryFilters(options);
  const matcher = searchMatcher(options.query);
  if (filters.length === 0 && !matcher) return undefined;
  return async (summary) => {
    if (!filters.every((accepts) => accepts(summary))) return false;
    if (!matcher) return true;
    let snippet = matchSnippet(summary.preview, matcher);
    if (!snippet && headerMatches(summary, matcher)) return true;
    snippet ||= matchSnippet(await readText(summary), matcher);
    if (snippet) summary.searchSnippet = snippet;
    return snippet !== '';
  };
}

/**
 * A page of the messages that match, newest first. Many are examined at once, because each text that has to be read
 * waits for the disk.
 */
export async function searchFolder(
  listPage: (place: ArchivePageOptions) => Promise<ArchivePage>,
  start: ArchivePageOptions,
  matches: ((summary: MessageSummary) => Promise<boolean>) | undefined,
): Promise<ArchivePage> {
  if (!matches) return listPage(start);
  const { limit = DEFAULT_LIMIT } = start;
  const found: MessageSummary[] = [];
  let place = start;
  for (;;) {
    const { messages, hasMore, dateOrdered } = await listPage({ ...place, limit: EXAMINED_AT_ONCE });
    const areMatching = await Promise.all(messages.map(matches));
    found.push(...messages.filter((_, index) => areMatching[index]));
    const last = messages.at(-1);
    if (found.length > limit || !hasMore || !last) {
      const isCut = found.length > limit;
      return { messages: found.slice(0, limit), hasMore: isCut, ...(dateOrdered && { dateOrdered }) };
    }
    place = { beforeUid: last.uid, ...(dateOrdered && { beforeDate: last.date }) };
  }
}

function summaryFilters({ unreadOnly, starredOnly, filters, exactSender }: ListingOptions): Filter[] {
  const { from = '', since, before, attachmentsOnly } = filters ?? {};
  const name = from.toLowerCase();
  return [
    unreadOnly && ((summary: MessageSummary) => !summary.read),
    starredOnly && ((summary: MessageSummary) => summary.starred),
    attachmentsOnly && ((summary: MessageSummary) => summary.hasAttachments),
    // A message without a readable date passes both.
    since && (({ date }: MessageSummary) => !(Date.parse(date) < since.getTime())),
    before && (({ date }: MessageSummary) => !(Date.parse(date) >= before.getTime())),
    name && (({ from }: MessageSummary) => isIn(from.name, name) || isIn(from.address, name)),
    exactSender && (({ from }: MessageSummary) => from.address.trim().toLowerCase() === exactSender),
  ].filter((filter) => typeof filter === 'function');
}

function isIn(text: string, part: string): boolean {
  return text.toLowerCase().includes(part);
}
