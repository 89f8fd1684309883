/** Where Enter begins a new line, as long as no list is open whose entry it takes. */
const LINES = 'textarea:not([aria-autocomplete], [aria-activedescendant])';

/**
 * Who holds a key a little long, or clicks twice where once is enough, means one press. It sends, saves, closes or chooses
 * once, whatever lies there or has the focus by then.
 */
export function takePressesOnce(): void {
  let beganInLines = false;
  let firstSurface: Element | null = null;
  let firstButton: Element | null | undefined;

  function takeKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    // A text goes on with what began there: more lines.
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

/** The dialog or menu that is clicked on. Below all of them lies the screen itself. */
const surfaceOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest('dialog, [role=menu]') : null;
