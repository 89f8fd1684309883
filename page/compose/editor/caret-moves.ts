import { focusText, isTextField, type TextField, textFields } from './editor-focus.ts';
import { LINE_EDGE } from './field-points.ts';
import { measureCarets } from './text-measure.ts';

/**
 * Lets the arrow keys run through all fields as through one text: up and down from the first and the last line, left
 * and right from the first and the last letter. False when the browser moves the caret itself.
 */
export function moveBetweenFields(editor: Element, target: HTMLElement, key: string): boolean {
  const isBack = key === 'ArrowLeft' || key === 'ArrowUp';
  const isSideways = key === 'ArrowLeft' || key === 'ArrowRight';
  if (!isBack && !isSideways && key !== 'ArrowDown') return false;
  const fields = textFields(editor);
  if (!isTextField(target) || isSideways) {
    const next = isAtEdge(target, isBack) ? neighbour(fields, target, isBack) : undefined;
    if (next) focusText(next, isBack ? next.value.length : 0);
    return next !== undefined;
  }
  const caret = target.selectionStart ?? 0;
  const left = caret === target.selectionEnd ? leftInOuterLine(target, caret, isBack) : undefined;
  const next = left === undefined ? undefined : fieldBeyond(fields, target, isBack, left);
  if (next && left !== undefined) focusLine(next, isBack, left);
  return next !== undefined;
}

function isAtEdge(target: HTMLElement, isStart: boolean): boolean {
  if (!isTextField(target)) return true;
  const edge = isStart ? 0 : target.value.length;
  return target.selectionStart === edge && target.selectionEnd === edge;
}

/** Returns the field before or after an element of the letter. */
function neighbour(fields: readonly TextField[], target: Element, isBack: boolean): TextField | undefined {
  const stands = (relation: number) => (field: TextField) =>
    (target.compareDocumentPosition(field) & relation) !== 0;
  return isBack
    ? fields.findLast(stands(Node.DOCUMENT_POSITION_PRECEDING))
    : fields.find(stands(Node.DOCUMENT_POSITION_FOLLOWING));
}

/** Returns the caret's horizontal position in the window if it is in the first or last line of its field. */
function leftInOuterLine(field: TextField, caret: number, isFirst: boolean): number | undefined {
  const { left } = field.getBoundingClientRect();
  if (field instanceof HTMLInputElement) return left;
  const { value } = field;
  // Measures only the caret's own line, because a letter can be long.
  const start = caret > 0 ? value.lastIndexOf('\n', caret - 1) + 1 : 0;
  const end = value.indexOf('\n', caret);
  if (isFirst ? start > 0 : end >= 0) return undefined;
  const line = value.slice(start, end < 0 ? undefined : end);
  const [here, edge] = measureCarets(field, line, [caret - start, isFirst ? 0 : line.length]);
  return here && here.top === edge?.top ? left + here.left : undefined;
}

/** Returns the closest field above or below. Fields beside it, such as other cells of the row, are skipped. */
function fieldBeyond(
  fields: TextField[],
  from: TextField,
  isBack: boolean,
  x: number,
): TextField | undefined {
  const { top, bottom } = from.getBoundingClientRect();
  const position = fields.indexOf(from);
  const others = isBack ? fields.slice(0, position).reverse() : fields.slice(position + 1);
  const next = others.find((field) => {
    const box = field.getBoundingClientRect();
    return isBack ? box.bottom <= top : box.top >= bottom;
  });
  const row = next?.closest('tr, .column-fields');
  const inColumn = row && textFields(row).find((field) => field.getBoundingClientRect().right > x);
  return inColumn ?? next;
}

/** Puts the caret into the first or last line, at the same horizontal position as before. */
function focusLine(field: TextField, isLast: boolean, x: number): void {
  focusText(field, isLast ? field.value.length : 0);
  const { left, right, top, bottom } = field.getBoundingClientRect();
  const inside = Math.min(Math.max(x, left + 1), right - 1);
  const found = document.caretPositionFromPoint(inside, isLast ? bottom - LINE_EDGE : top + LINE_EDGE);
  if (found?.offsetNode === field) focusText(field, found.offset);
}
