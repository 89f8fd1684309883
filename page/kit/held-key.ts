/** Where Enter begins a new line, as long as no list is open whose entry it takes. */
const LINES = 'textarea:not([role=combobox], [aria-activedescendant])';

let beganInLines = false;

/**
 * A key that is held down a little long repeats itself, which is one press all the same: it sends, saves, closes or chooses
 * once, whatever has the focus by then. Only in a text it goes on, from where it began, and makes more lines.
 */
function pressOnce(event: KeyboardEvent): void {
  if (event.key !== 'Enter' && event.key !== 'Escape') return;
  const isInLines = event.key === 'Enter' && event.target instanceof Element && event.target.matches(LINES);
  if (!event.repeat) beganInLines = isInLines;
  else if (!beganInLines || !isInLines) {
    event.preventDefault();
    event.stopImmediatePropagation();
  }
}

window.addEventListener('keydown', pressOnce, { capture: true });
