/*
 * Wraps the merged matches of two queries in mark elements and returns the text itself when there
 * are none.
 */
import type { ReactNode } from 'react';
import { mergedHitRanges } from './search-hits.ts';

type Props = { text: string; query: string; secondaryQuery?: string | undefined };

export function HighlightedText({ text, query, secondaryQuery = '' }: Props): ReactNode {
  if (!query && !secondaryQuery) return text;
  const ranges = mergedHitRanges(text, query, secondaryQuery);
  if (ranges.length === 0) return text;
  const pieces: ReactNode[] = [];
  let position = 0;
  // The ranges are sorted and don't overlap, so position never moves back and each start is a
  // unique key.
  for (const { start, end } of ranges) {
    pieces.push(
      text.slice(position, start),
      <mark key={start} className="search-match">
        {text.slice(start, end)}
      </mark>,
    );
    position = end;
  }
  return [...pieces, text.slice(position)];
}
