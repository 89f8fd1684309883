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

/** The marked control, or the first field. */
const firstField = (place: Element) =>
  place.querySelector<HTMLElement>(`[data-focus-first]:is(button, [tabindex], ${FIELDS})`) ??
  place.querySelector<HTMLElement>(`[data-focus-first] :is(${FIELDS})`) ??
  place.querySelector<HTMLElement>(FIELDS);

/** The control where the keyboard begins in a dialog or a part of one. The cross that closes it comes last. */
export const firstControl = (place: Element) =>
  firstField(place) ??
  place.querySelector<HTMLElement>('.modal-header ~ * button:not(:disabled)') ??
  place.querySelector<HTMLElement>('button');

/**
 * Opens a dialog with the focus on its first control. While there are only buttons because the content is being loaded, the
 * dialog itself has the focus: otherwise the keyboard would begin at a button that closes it.
 */
export function openDialog(dialog: HTMLDialogElement): void {
  const observer = new MutationObserver(enter);
  function enter() {
    if (!firstField(dialog) && dialog.querySelector('.modal-body .progress-line')) return;
    observer.disconnect();
    // The user may have chosen a control meanwhile.
    if (document.activeElement !== dialog) return;
    const first = firstControl(dialog);
    // In a small window the first field may lie below the introduction, so the dialog doesn't scroll to it.
    first?.focus({ preventScroll: !first.closest('[data-focus-first]') });
  }
  dialog.showModal();
  dialog.focus();
  observer.observe(dialog, { childList: true, subtree: true });
  enter();
}

export const topDialog = () => [...document.querySelectorAll<HTMLDialogElement>('dialog:modal')].at(-1);
