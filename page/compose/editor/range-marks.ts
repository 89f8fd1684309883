/*
 * Paints a selection as boxes in the `.range-marks` layer. `drawRange` takes the blocks between
 * both ends, measures those in view in window coordinates, and converts the boxes to the layer's
 * own at the end. Nothing is kept between calls: each drawing replaces the last, so the caller
 * must draw again after scrolling or resizing.
 */
import { textFields } from './editor-focus.ts';
import type { FieldPoint } from './field-points.ts';
import { layOutTexts } from './text-measure.ts';

const EMPTY_LINE_WIDTH = 5;

/** Draws a selection across several fields, because the browser shows a selection only in the focused field. */
export function drawRange(editor: Element, from: FieldPoint, to: FieldPoint): void {
  const layer = editor.querySelector('.range-marks');
  if (!layer) return;
  // Measured boxes include the zoom, while style lengths are multiplied by it again. At zoom 2, a
  // distance of 100 must be written as 50px.
  const zoom = layer.currentCSSZoom ?? 1;
  const corner = editor.getBoundingClientRect();
  const blocks = [...editor.querySelectorAll('.compose-block')];
  const indexOf = (point: FieldPoint) => blocks.findIndex((block) => block.contains(point.field));
  // `from` must come first in the document; with the ends swapped, the slice is empty and nothing
  // is marked.
  const selected = blocks.slice(indexOf(from), indexOf(to) + 1).filter(isNearWindow);
  const boxes = [
    ...selected.flatMap(wholeBox),
    ...textBoxes(selected.flatMap((block) => selectedTexts(block, from, to))),
  ];
  layer.replaceChildren(
    ...boxes.map(({ left, top, width, height }) => {
      const mark = document.createElement('i');
      mark.style.left = `${(left - corner.left) / zoom}px`;
      mark.style.top = `${(top - corner.top) / zoom}px`;
      mark.style.width = `${Math.max(width, EMPTY_LINE_WIDTH) / zoom}px`;
      mark.style.height = `${height / zoom}px`;
      return mark;
    }),
  );
}

export function clearRange(editor: Element): void {
  editor.querySelector('.range-marks')?.replaceChildren();
}

/** Blocks out of sight are marked once they are scrolled into view. */
function isNearWindow(block: Element): boolean {
  const { top, bottom } = block.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

const isDivided = (block: Element) => block.matches('[data-divisible]');

/** Returns the box of a table or another form, which is selected as a whole. */
function wholeBox(block: Element): DOMRect[] {
  const content = block.querySelector('.table-scroll') ?? block.querySelector('.block-fields');
  return content && !isDivided(block) ? [content.getBoundingClientRect()] : [];
}

type SelectedText = { field: HTMLTextAreaElement; text: string; start: number; end: number };

function selectedTexts(block: Element, from: FieldPoint, to: FieldPoint): SelectedText[] {
  if (!isDivided(block)) return [];
  const fields = textFields(block);
  // An end in another block gives -1, and the selection then runs to this block's edge. If it
  // starts in the second of three items and ends further down, the indexes are 1 and -1, and items
  // two and three are taken.
  const [first, last] = [fields.indexOf(from.field), fields.indexOf(to.field)];
  return fields.slice(Math.max(first, 0), last < 0 ? undefined : last + 1).flatMap((field) => {
    if (!(field instanceof HTMLTextAreaElement)) return [];
    const { value: text } = field;
    const start = field === from.field ? from.offset : 0;
    return [{ field, text, start, end: field === to.field ? to.offset : text.length }];
  });
}

function textBoxes(texts: readonly SelectedText[]): DOMRect[] {
  // A DOM range can't reach the text inside a textarea, so the text is measured in a laid-out
  // copy. Each box is then moved from the copy to the field: with the copy's corner at 10, a box
  // at 30 and the field at 200, it lands at 220.
  const boxes = layOutTexts(texts, ({ field, text, start, end }, letters, corner) => {
    const { left, top } = field.getBoundingClientRect();
    const range = document.createRange();
    range.setStart(letters, start);
    // The zero-width space at the end gives an empty line its height.
    range.setEnd(letters, text === '' ? 1 : end);
    return [...range.getClientRects()].map(
      (box) => new DOMRect(left + box.left - corner.left, top + box.top - corner.top, box.width, box.height),
    );
  });
  return boxes.flat();
}
