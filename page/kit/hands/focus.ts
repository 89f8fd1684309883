export const isHidden = (element?: Element | null): boolean =>
  element?.checkVisibility({ visibilityProperty: true }) === false;

/** Focuses the first visible element that the screen marks as fallback for a lost focus. */
export function focusHome(): void {
  const places = [...document.querySelectorAll<HTMLElement>('[data-focus-home]')];
  places.find((place) => !isHidden(place))?.focus({ preventScroll: true });
}

/** A `ref` that focuses the element as soon as it is mounted. */
export function focusField(field: HTMLElement | null): void {
  field?.focus();
}

export const FIELDS = 'input:not(:disabled), select:not(:disabled), textarea:not(:disabled)';

/** The control that gets the focus when a dialog opens: the marked one, or the first field. */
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

export const topDialog = () => [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);
