/** Focuses the place that the screen keeps for when what had the focus is gone. One may be covered by another. */
export function focusHome(): void {
  const places = [...document.querySelectorAll<HTMLElement>('[data-focus-home]')];
  places.find((place) => place.checkVisibility())?.focus({ preventScroll: true });
}

/** The `ref` of a control at which the keyboard is to go on as soon as it is there. */
export function focusField(field: HTMLElement | null): void {
  field?.focus();
}

export const FIELDS = 'input:not(:disabled), select:not(:disabled), textarea:not(:disabled)';

/** Where the keyboard begins in a dialog: at its first field, unless it marks another control or the part with the field. */
export function firstControl(dialog: Element): HTMLElement | null {
  return (
    dialog.querySelector<HTMLElement>(`[data-focus-first]:is(button, [tabindex], ${FIELDS})`) ??
    dialog.querySelector<HTMLElement>(`[data-focus-first] :is(${FIELDS})`) ??
    dialog.querySelector<HTMLElement>(FIELDS) ??
    dialog.querySelector<HTMLElement>('.modal-body button:not(:disabled)') ??
    dialog.querySelector<HTMLElement>('.modal-footer button:not(:disabled)') ??
    dialog.querySelector<HTMLElement>('button')
  );
}

/**
 * The control that a press or a Tab is giving the focus to. Until it has it, the focus is nowhere, and whoever took it for
 * lost would pull the keyboard back from where the user goes.
 */
let destination: Element | null = null;
document.addEventListener(
  'focusout',
  ({ relatedTarget }) => {
    destination = relatedTarget instanceof Element ? relatedTarget : null;
    // It may be gone or disabled before it is reached.
    if (destination) setTimeout(() => (destination = null));
  },
  { capture: true },
);
document.addEventListener('focusin', () => (destination = null), { capture: true });

/** What has the focus, or is about to get it. */
export const focusedControl = (): Element | null => destination ?? document.activeElement;

/** Nothing has the focus. A control that was disabled just now still has it until the screen is drawn. */
export function isFocusLost(): boolean {
  const { activeElement, body } = document;
  return !destination && (!activeElement || activeElement === body || activeElement.matches(':disabled'));
}
