const COPIED_STYLES = [
  'boxSizing',
  'borderWidth',
  'borderStyle',
  'padding',
  'font',
  'lineHeight',
  'letterSpacing',
  'tabSize',
  'textAlign',
] as const;

/** The caret's place in pixels of the window, relative to the corner of the field. */
type CaretPlace = { left: number; top: number; height: number };

/**
 * Measures where the caret stands after each of these numbers of characters. A text field doesn't reveal the places
 * of its letters, so a hidden copy is measured.
 */
export function measureCarets(
  field: HTMLTextAreaElement,
  text: string,
  carets: readonly number[],
): CaretPlace[] {
  const height = Number.parseFloat(getComputedStyle(field).lineHeight) * (field.currentCSSZoom ?? 1);
  const [places = []] = layOutTexts([{ field, text }], (_, letters, corner) => {
    const range = document.createRange();
    return carets.map((caret) => {
      range.setStart(letters, caret);
      range.setEnd(letters, caret + 1);
      const box = range.getClientRects()[0] ?? corner;
      return { left: box.left - corner.left, top: box.top - corner.top, height };
    });
  });
  return places;
}

type FieldText = { field: HTMLTextAreaElement; text: string };

/** Measures texts in hidden copies of their fields, all at once, which costs little more than a single one. */
export function layOutTexts<Part extends FieldText, Result>(
  parts: readonly Part[],
  measure: (part: Part, letters: Text, corner: DOMRect) => Result,
): Result[] {
  const copies = parts.map((part) => ({ part, ...hiddenCopy(part) }));
  for (const { part, copy } of copies) (part.field.parentElement ?? document.body).append(copy);
  const results = copies.map(({ part, copy, letters }) =>
    measure(part, letters, copy.getBoundingClientRect()),
  );
  for (const { copy } of copies) copy.remove();
  return results;
}

function hiddenCopy({ field, text }: FieldText): { copy: HTMLElement; letters: Text } {
  const style = getComputedStyle(field);
  const copy = document.createElement('div');
  for (const name of COPIED_STYLES) copy.style[name] = style[name];
  Object.assign(copy.style, {
    position: 'absolute',
    visibility: 'hidden',
    top: '0',
    left: '0',
    width: `${field.offsetWidth}px`,
    whiteSpace: 'pre-wrap',
    overflowWrap: 'anywhere',
  });
  // A zero-width space gives an empty last line its height.
  const letters = document.createTextNode(`${text}\u200b`);
  copy.append(letters);
  return { copy, letters };
}
