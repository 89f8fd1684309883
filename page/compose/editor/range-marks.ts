import { textFields } from './editor-focus.ts';
import type { FieldPoint } from './field-points.ts';
import { layOutText } from './text-measure.ts';

const EMPTY_LINE_WIDTH = 5;

/**
 * Shows what is selected across several fields. A browser shows a selection only in the field with the focus.
 */
export function drawRange(editor: Element, from: FieldPoint, to: FieldPoint): void {
  const layer = editor.querySelector('.range-marks');
  if (!layer) return;
  const zoom = layer.currentCSSZoom ?? 1;
  const corner = editor.getBoundingClientRect();
  const blocks = [...editor.querySelectorAll('.compose-block')];
  const indexOf = (point: FieldPoint) => blocks.findIndex((block) => block.contains(point.field));
  const boxes = blocks
    .slice(indexOf(from), indexOf(to) + 1)
    .filter(isNearWindow)
    .flatMap((block) => blockBoxes(block, from, to));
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

/** What is out of sight is laid out only once it is scrolled to. */
function isNearWindow(block: Element): boolean {
  const { top, bottom } = block.getBoundingClientRect();
  return bottom > 0 && top < window.innerHeight;
}

function blockBoxes(block: Element, from: FieldPoint, to: FieldPoint): DOMRect[] {
  const fields = textFields(block);
  const isWhole = !block.matches('[data-divisible]');
  const content = block.querySelector('.table-scroll') ?? block.querySelector('.block-fields');
  if (isWhole || !content) return content ? [content.getBoundingClientRect()] : [];
  const [first, last] = [fields.indexOf(from.field), fields.indexOf(to.field)];
  return fields.slice(Math.max(first, 0), last < 0 ? undefined : last + 1).flatMap((field) => {
    if (!(field instanceof HTMLTextAreaElement)) return [];
    const start = field === from.field ? from.offset : 0;
    const end = field === to.field ? to.offset : field.value.length;
    return textBoxes(field, start, end);
  });
}

function textBoxes(field: HTMLTextAreaElement, start: number, end: number): DOMRect[] {
  const { left, top } = field.getBoundingClientRect();
  return layOutText(field, field.value, (letters, corner) => {
    const range = document.createRange();
    range.setStart(letters, start);
    // The mark at the end gives an empty line its height.
    range.setEnd(letters, field.value === '' ? 1 : end);
    return [...range.getClientRects()].map(
      (box) => new DOMRect(left + box.left - corner.left, top + box.top - corner.top, box.width, box.height),
    );
  });
}
