import { lastField, type TextField, textFields } from './editor-focus.ts';

/** A position in a field of the letter. */
export type FieldPoint = { field: TextField; offset: number };

export const isBefore = (one: Element, other: Element) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

/** Returns the end of a field's selection that moves with Shift and the arrows. */
export function headOf(field: TextField): FieldPoint {
  const { selectionStart, selectionEnd, selectionDirection } = field;
  return { field, offset: (selectionDirection === 'backward' ? selectionStart : selectionEnd) ?? 0 };
}

export function tailOf(field: TextField): FieldPoint {
  const { selectionStart, selectionEnd, selectionDirection } = field;
  return { field, offset: (selectionDirection === 'backward' ? selectionEnd : selectionStart) ?? 0 };
}

/** Returns where Ctrl+Home and Ctrl+End lead; undefined for other keys. */
export function edgeOf(editor: Element, key: string): FieldPoint | undefined {
  if (key !== 'Home' && key !== 'End') return undefined;
  const isStart = key === 'Home';
  const field = isStart ? textFields(editor)[0] : lastField(editor);
  return field && { field, offset: isStart ? 0 : field.value.length };
}

/** Focuses the field of the moving end and selects the part of the selection that lies in it. */
export function focusHead(anchor: FieldPoint, { field, offset }: FieldPoint, options?: FocusOptions): void {
  field.focus(options);
  const end = field.value.length;
  const other = field === anchor.field ? anchor.offset : isBefore(anchor.field, field) ? 0 : end;
  field.setSelectionRange(
    Math.min(offset, other),
    Math.max(offset, other),
    offset < other ? 'backward' : 'forward',
  );
}

/** A caret within this many pixels of the field's edge is in its first or last line. */
export const LINE_EDGE = 8;

/** Returns the text position under the mouse, or the nearest one. */
export function pointAt(editor: Element, x: number, y: number): FieldPoint | undefined {
  const gap = (at: number, start: number, end: number) => Math.max(start - at, 0, at - end);
  let nearest: { field: TextField; box: DOMRect; distance: number } | undefined;
  for (const field of textFields(editor)) {
    const box = field.getBoundingClientRect();
    const distance = gap(y, box.top, box.bottom) * window.innerWidth + gap(x, box.left, box.right);
    if (!nearest || distance < nearest.distance) nearest = { field, box, distance };
  }
  if (!nearest) return undefined;
  const { field, box } = nearest;
  if (y > box.bottom && field === textFields(editor).at(-1)) return { field, offset: field.value.length };
  const inside = (at: number, start: number, end: number, edge: number) =>
    Math.min(Math.max(at, start + edge), end - edge);
  // Above or below its lines, a field would return its start or end, so the point is moved inside.
  const found = document.caretPositionFromPoint(
    inside(x, box.left, box.right, 1),
    inside(y, box.top, box.bottom, LINE_EDGE),
  );
  if (found?.offsetNode === field) return { field, offset: found.offset };
  return { field, offset: y < (box.top + box.bottom) / 2 ? 0 : field.value.length };
}
