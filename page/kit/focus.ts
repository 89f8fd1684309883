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

/** The dialog over all others. */
export const topDialog = () => [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);
