import { searchHitRanges } from '../../kit/lists/search-hits.ts';

const HIGHLIGHT = 'mail-search-hit';

/** Marks the hits of a query in a letter and returns them; empty if the browser can't mark them. */
export function markSearchHits(letter: Document, query: string): Range[] {
  const view = letter.defaultView as (Window & typeof globalThis) | null;
  if (!view?.CSS?.highlights || !view.Highlight) return [];
  view.CSS.highlights.delete(HIGHLIGHT);
  const ranges = findSearchRanges(letter, query);
  if (ranges.length > 0) view.CSS.highlights.set(HIGHLIGHT, new view.Highlight(...ranges));
  return ranges;
}

type TextPiece = { node: Text; start: number; end: number };

/** Finds the visible hits, which may run from one element into the next. */
function findSearchRanges(letter: Document, query: string): Range[] {
  if (!query.trim()) return [];
  const { text, pieces } = visibleText(letter);
  const ranges: Range[] = [];
  let position = 0;
  for (const { start, end } of searchHitRanges(text, query)) {
    const pieceFrom = (isRight: (piece: TextPiece) => boolean) => {
      while (position < pieces.length && !isRight(pieces[position] as TextPiece)) position += 1;
      return pieces[position];
    };
    const first = pieceFrom((piece) => piece.end > start);
    const last = pieceFrom((piece) => piece.end >= end);
    if (!first || !last || first.start > start || last.start > end) break;
    const range = letter.createRange();
    range.setStart(first.node, start - first.start);
    range.setEnd(last.node, end - last.start);
    ranges.push(range);
  }
  return ranges;
}

function visibleText(letter: Document): { text: string; pieces: TextPiece[] } {
  const view = letter.defaultView;
  const pieces: TextPiece[] = [];
  let text = '';
  const separate = () => {
    if (text && !text.endsWith('\n')) text += '\n';
  };
  function walk(node: Node): void {
    if (node instanceof (view as Window & typeof globalThis).Text) {
      if (!node.data) return;
      pieces.push({ node, start: text.length, end: text.length + node.data.length });
      text += node.data;
      return;
    }
    const style = view?.getComputedStyle(node as Element);
    if (!style || style.display === 'none' || style.visibility !== 'visible') return;
    if (style.getPropertyValue('content-visibility') === 'hidden') return;
    const isLineBreak = /^(?:br|hr)$/i.test(node.nodeName);
    const isBlock = !style.display.startsWith('inline') && style.display !== 'contents';
    if (isLineBreak || isBlock) separate();
    for (const child of node.childNodes) walk(child);
    if (isBlock) separate();
  }
  if (view) walk(letter.body);
  return { text, pieces };
}

/** Returns the position of the first visible hit. A letter that scrolls inside its frame is scrolled to it. */
export function placeOfFirstHit(frame: HTMLIFrameElement, ranges: readonly Range[]): number | undefined {
  const shown = ranges.find((range) => range.getClientRects().length > 0);
  if (!shown) return undefined;
  const { top, bottom } = shown.getBoundingClientRect();
  if (top < 0 || bottom > frame.clientHeight) {
    frame.contentWindow?.scrollBy({ top: top - 32, behavior: 'instant' });
  }
  return frame.getBoundingClientRect().top + frame.clientTop + shown.getBoundingClientRect().top;
}
