/** Offsets in UTF-16 code units; `end` is exclusive. */
type SearchHitRange = { start: number; end: number };

const SNIPPET_BEFORE = 24;
const SNIPPET_AFTER = 90;
const PARTIAL_WORD = 10;

// Cached, because every row needs the same few queries at every render.
const patterns = new Map<string, RegExp>();
const KEPT_PATTERNS = 8;

function hitPattern(query: string): RegExp {
  const known = patterns.get(query);
  if (known) return known;
  const words = query.trim().split(/\s+/);
  const literal = words.map((word) => word.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join('\\s+');
  const pattern = new RegExp(literal, 'giu');
  if (patterns.size >= KEPT_PATTERNS) patterns.clear();
  patterns.set(query, pattern);
  return pattern;
}

/** The places where the words of `query` follow each other in `text`, with any white space between them. */
export function searchHitRanges(text: string, query: string): SearchHitRange[] {
  if (!text || !query.trim()) return [];
  return Array.from(text.matchAll(hitPattern(query)), (hit) => ({
    start: hit.index,
    end: hit.index + hit[0].length,
  }));
}

/** The matches of all queries in order, with overlapping ones merged. */
export function mergedHitRanges(text: string, ...queries: string[]): SearchHitRange[] {
  const ranges = queries.flatMap((query) => searchHitRanges(text, query));
  ranges.sort((a, b) => a.start - b.start || a.end - b.end);
  const merged: SearchHitRange[] = [];
  for (const range of ranges) {
    const last = merged.at(-1);
    if (last && range.start < last.end) last.end = Math.max(last.end, range.end);
    else merged.push(range);
  }
  return merged;
}

/** One line of `text` around the first match, or undefined without one. */
export function buildSearchSnippet(text: string | undefined, query: string): string | undefined {
  if (!text || !query) return undefined;
  const line = text.replace(/\s+/g, ' ').trim();
  const [hit] = searchHitRanges(line, query);
  if (!hit) return undefined;
  return (
    leadingPart(line.slice(0, hit.start)) + line.slice(hit.start, hit.end) + trailingPart(line.slice(hit.end))
  );
}

function leadingPart(text: string): string {
  const characters = [...text];
  if (characters.length <= SNIPPET_BEFORE) return text;
  const kept = characters.slice(-SNIPPET_BEFORE);
  const space = kept.indexOf(' ');
  return `…${kept.slice(space >= 0 && space < PARTIAL_WORD ? space + 1 : 0).join('')}`;
}

function trailingPart(text: string): string {
  const characters = [...text];
  if (characters.length <= SNIPPET_AFTER) return text;
  return `${characters.slice(0, SNIPPET_AFTER).join('').trimEnd()}…`;
}
