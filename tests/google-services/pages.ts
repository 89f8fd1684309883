import { randomBytes } from 'node:crypto';
import { MalformedRequest } from '../stand-ins/forms.ts';
import { GoogleRefusal } from './refusals.ts';

type PagedList<Item> = {
  /** All items of the list, in order. */
  items: Iterable<Item>;
  isAfter: (item: Item, last: Item) => boolean;
  query: URLSearchParams;
  defaultSize: number;
  maxSize: number;
};

/**
 * Cuts lists into pages. Each page begins after the last item of the previous one, even if items were added or
 * removed meanwhile.
 */
export function createPages() {
  const positions = new Map<string, { request: string; last: unknown }>();

  return {
    cut<Item>({ items, isAfter, query, defaultSize, maxSize }: PagedList<Item>) {
      const request = requestOf(query);
      const size = wholeNumber(query, 'maxResults', maxSize) ?? defaultSize;
      const token = query.get('pageToken');
      const position = positions.get(token ?? '');
      if (token !== null && position?.request !== request) {
        throw new GoogleRefusal(400, 'invalidArgument', 'Invalid pageToken');
      }
      const page: Item[] = [];
      for (const item of items) {
        if (position && !isAfter(item, position.last as Item)) continue;
        if (page.length === size) {
          const nextPageToken = randomBytes(12).toString('base64url');
          positions.set(nextPageToken, { request, last: page.at(-1) });
          return { page, nextPageToken };
        }
        page.push(item);
      }
      return { page, nextPageToken: undefined };
    },
    /** Makes all page tokens invalid. */
    expirePageTokens: () => positions.clear(),
  };
}
export type Pages = ReturnType<typeof createPages>;

/** A token is valid only for the query that returned it. */
function requestOf(query: URLSearchParams): string {
  const question = new URLSearchParams(query);
  for (const name of ['pageToken', 'maxResults', 'fields']) question.delete(name);
  question.sort();
  return question.toString();
}

function wholeNumber(query: URLSearchParams, name: string, max: number): number | undefined {
  const text = query.get(name);
  if (text === null) return undefined;
  const value = /^[1-9]\d*$/.test(text) ? Number(text) : Number.POSITIVE_INFINITY;
  if (value > max) throw new MalformedRequest(`${name} is ${text}`);
  return value;
}
