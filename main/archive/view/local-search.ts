import type { MessageSummary } from '../../../shared/mail/message.ts';
import type { ListingOptions } from '../../mail/mail-provider.ts';
import { headerMatches, matchSnippet, searchMatcher } from '../../mail/search-snippet.ts';
import type { ArchivePage, ArchivePageOptions } from '../store/mail-archive.ts';

const DEFAULT_LIMIT = 60;
const EXAMINED_AT_ONCE = 100;
/** Texts are read by several threads, and none of them shall wait for the next list. */
const LISTS_AHEAD = 4;

type Filter = (summary: MessageSummary) => boolean;
/** The surroundings of the first match in the text of each message, or the empty text. */
export type FindInTexts = (summaries: readonly MessageSummary[]) => Promise<string[]>;

/** A page of the messages of one folder that a listing shows, newest first. */
export async function searchFolder(
  listPage: (place: ArchivePageOptions) => Promise<ArchivePage>,
  start: ArchivePageOptions,
  options: ListingOptions,
  findInTexts: FindInTexts,
): Promise<ArchivePage> {
  const filters = summaryFilters(options);
  const matcher = searchMatcher(options.query);
  if (filters.length === 0 && !matcher) return listPage(start);
  const { limit = DEFAULT_LIMIT } = start;

  async function examine(place: ArchivePageOptions) {
    const { messages, hasMore, dateOrdered } = await listPage({
      ...place,
      limit: EXAMINED_AT_ONCE,
      query: options.query,
    });
    const accepted = messages.filter((summary) => filters.every((accepts) => accepts(summary)));
    const matching = matcher ? withMatch(accepted, matcher, findInTexts) : Promise.resolve(accepted);
    matching.catch(() => {});
    const last = hasMore ? messages.at(-1) : undefined;
    const rest = last && { beforeUid: last.uid, ...(dateOrdered && { beforeDate: last.date }) };
    return { matching, rest, dateOrdered };
  }

  async function examineAfter(list: Examined): Examined {
    const rest = (await list)?.rest;
    return rest && examine(rest);
  }
  type Examined = Promise<Awaited<ReturnType<typeof examine>> | undefined>;

  const found: MessageSummary[] = [];
  let last: Examined = examine(start);
  const lists = [last];
  for (;;) {
    while (lists.length < LISTS_AHEAD) {
      last = examineAfter(last);
      last.catch(() => {});
      lists.push(last);
    }
    const { matching = [], rest, dateOrdered } = (await lists.shift()) ?? {};
    found.push(...(await matching));
    const isFull = found.length > limit;
    if (isFull || !rest) {
      return { messages: found.slice(0, limit), hasMore: isFull, ...(dateOrdered && { dateOrdered }) };
    }
  }
}

/** The text of a message is only read when nothing else of it matches. */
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
