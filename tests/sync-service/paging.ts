import { MalformedRequest } from '../stand-ins/forms.ts';

/** Returns the part of a list for the query's `cursor`, and the cursor of the next part, if any. */
export function onePage<Item>(all: readonly Item[], query: URLSearchParams, size: number) {
  const cursor = query.get('cursor');
  const start = cursor === null ? 0 : Number(/^from-(\d+)$/.exec(cursor)?.[1]);
  if (Number.isNaN(start)) throw new MalformedRequest('an unknown cursor');
  const end = start + size;
  return { items: all.slice(start, end), nextCursor: end < all.length ? `from-${end}` : undefined };
}
