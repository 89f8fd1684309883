/** Fields where Enter starts a new line, unless a list of suggestions is open. */
const LINES = 'textarea:not([aria-autocomplete], [aria-activedescendant])';

/**
 * Ignores repeated keys and double clicks, so that they don't also trigger whatever has appeared or got the focus meanwhile.
 */
export function takePressesOnce(): void {
  let beganInLines = false;
  let firstSurface: Element | null = null;
  let firstButton: Element | null | undefined;

  function takeKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    // In a text, a held Enter key may add more lines.
    const isInLines = event.key === 'Enter' && event.target instanceof Element && event.target.matches(LINES);
    if (!event.repeat) beganInLines = isInLines;
    else if (!beganInLines || !isInLines) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  }

  function takeClick(event: MouseEvent): void {
    if (event.detail < 2) {
      if (event.type !== 'mousedown') return;
      firstSurface = surfaceOf(event.target);
      firstButton = event.target instanceof Element ? event.target.closest('button') : null;
    } else if (surfaceOf(event.target) !== firstSurface || firstButton?.isConnected === false) {
      event.preventDefault();
      event.stopPropagation();
    }
  }

  window.addEventListener('keydown', takeKey, { capture: true });
  for (const type of ['mousedown', 'click', 'dblclick'] as const) {
    window.addEventListener(type, takeClick, { capture: true });
  }
}

/** The dialog or menu that was clicked, or null for the page below. */
const surfaceOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest('dialog, [role=menu]') : null;
