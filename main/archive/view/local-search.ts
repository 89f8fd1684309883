import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { MailSearch } from '../../mail/access/mail-access.ts';
import { headerMatches, matchSnippet, searchMatcher } from '../../mail/list/search-snippet.ts';
import type { ArchivePage, ArchivePageOptions } from '../store/mail-archive.ts';

const DEFAULT_LIMIT = 60;
const EXAMINED_AT_ONCE = 100;

type Filter = (summary: MessageSummary) => boolean;
/** Returns for each message the text around the first match; empty without a match. */
export type FindInTexts = (summaries: readonly MessageSummary[]) => Promise<string[]>;

/** Returns a page of the folder's messages that match a search, newest first. */
export async function searchFolder(
  listPage: (place: ArchivePageOptions) => Promise<ArchivePage>,
  start: ArchivePageOptions,
  search: MailSearch,
  findInTexts: FindInTexts,
): Promise<ArchivePage> {
  const filters = summaryFilters(search);
  const matcher = searchMatcher(search.query);
  if (filters.length === 0 && !matcher) return listPage(start);
  const { limit = DEFAULT_LIMIT } = start;

  const found: MessageSummary[] = [];
  let place = start;
  // For a common word, most letters match: the first step then reads no more letters than needed.
  for (let count = limit + 1; ; count = EXAMINED_AT_ONCE) {
    const { messages, hasMore, dateOrdered } = await listPage({
      ...place,
      limit: Math.min(count, EXAMINED_AT_ONCE),
      query: search.query,
    });
    const accepted = messages.filter((summary) => filters.every((accepts) => accepts(summary)));
    found.push(...(matcher ? await withMatch(accepted, matcher, findInTexts) : accepted));
    const isFull = found.length > limit;
    const last = messages.at(-1);
    if (isFull || !hasMore || !last) {
      return { messages: found.slice(0, limit), hasMore: isFull, ...(dateOrdered && { dateOrdered }) };
    }
    place = { beforeUid: last.uid, ...(dateOrdered && { beforeDate: last.date }) };
  }
}

/** Returns the matching messages. Their texts are only read if the preview and headers don't match. */
async function withMatch(
  summaries: readonly MessageSummary[],
  matcher: RegExp,
  findInTexts: FindInTexts,
): Promise<MessageSummary[]> {
  const snippets = new Map(summaries.map((summary) => [summary, matchSnippet(summary.preview, matcher)]));
  const matches = (summary: MessageSummary) => snippets.get(summary) || headerMatches(summary, matcher);
  const others = summaries.filter((summary) => !matches(summary));
  const inTexts = others.length > 0 ? await findInTexts(others) : [];
  for (const [index, summary] of others.entries()) snippets.set(summary, inTexts[index] ?? '');
  return summaries.filter(matches).map((summary) => {
    const searchSnippet = snippets.get(summary);
    return searchSnippet ? { ...summary, searchSnippet } : summary;
  });
}

function summaryFilters(search: MailSearch): Filter[] {
  const { unreadOnly, starredOnly, exactSender, from = '', since, before, attachmentsOnly } = search;
  const name = from.normalize().toLowerCase();
  return [
    unreadOnly && ((summary: MessageSummary) => !summary.read),
    starredOnly && ((summary: MessageSummary) => summary.starred),
    attachmentsOnly && ((summary: MessageSummary) => summary.hasAttachments),
    // A message without a readable date passes both filters.
    since && (({ date }: MessageSummary) => !(Date.parse(date) < since.getTime())),
    before && (({ date }: MessageSummary) => !(Date.parse(date) >= before.getTime())),
    name && (({ from }: MessageSummary) => isIn(from.name, name) || isIn(from.address, name)),
    exactSender && (({ from }: MessageSummary) => from.address.trim().toLowerCase() === exactSender),
  ].filter((filter) => typeof filter === 'function');
}

function isIn(text: string, part: string): boolean {
  return text.normalize().toLowerCase().includes(part);
}
