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

/** The line and the place in it, in the window's pixels from the corner of the field. */
type CaretPlace = { left: number; top: number; height: number };

/**
 * Where a caret stands that has these many characters before it. A text field doesn't tell where its letters are, so a
 * hidden copy of it is laid out and asked.
 */
export function measureCarets(
  field: HTMLTextAreaElement,
  text: string,
  carets: readonly number[],
): CaretPlace[] {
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
  // An empty line has a height only with something in it.
  const letters = document.createTextNode(`${text}\u200b`);
  copy.append(letters);
  (field.parentElement ?? document.body).append(copy);
  const corner = copy.getBoundingClientRect();
  const height = Number.parseFloat(style.lineHeight) * (field.currentCSSZoom ?? 1);
  const range = document.createRange();
  const places = carets.map((caret) => {
    range.setStart(letters, caret);
    range.setEnd(letters, caret + 1);
    const box = range.getClientRects()[0] ?? corner;
    return { left: box.left - corner.left, top: box.top - corner.top, height };
  });
  copy.remove();
  return places;
}
