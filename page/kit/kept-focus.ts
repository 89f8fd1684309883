import { useLayoutEffect, useRef } from 'react';

/** Focuses the place that the screen keeps for when what had the focus is gone. */
export function focusHome(): void {
  document.querySelector<HTMLElement>('[data-focus-home]')?.focus({ preventScroll: true });
}

/** The `ref` of a field in which the user is to write as soon as it is there. */
export function focusField(field: HTMLInputElement | null): void {
  field?.focus();
}

export const FIELDS = 'input:not(:disabled), select:not(:disabled), textarea:not(:disabled)';

/** Where the keyboard begins in a dialog: at its first field, unless it marks another place. */
export function firstControl(dialog: HTMLElement): HTMLElement | null {
  return (
    dialog.querySelector<HTMLElement>('[data-focus-first]') ??
    dialog.querySelector<HTMLElement>(FIELDS) ??
    dialog.querySelector<HTMLElement>('.modal-body button:not(:disabled)') ??
    dialog.querySelector<HTMLElement>('button')
  );
}

/** A control that was disabled just now still has the focus until the screen is drawn. */
function isFocusLost(): boolean {
  const { activeElement, body } = document;
  return !activeElement || activeElement === body || activeElement.matches(':disabled');
}

/** Gives the focus back to the control that had it before everything was disabled, or to what took its place. */
export function useKeptFocus(busy: boolean): void {
  const focused = useRef<Element>(null);
  useLayoutEffect(() => {
    if (busy) {
      focused.current = document.activeElement;
      return;
    }
    if (!(focused.current instanceof HTMLElement) || !isFocusLost()) return;
    focused.current.focus();
    // It may be gone by now, or have to wait for another step.
    if (!isFocusLost()) return;
    const dialog = [...document.querySelectorAll<HTMLElement>('[role="dialog"]')].at(-1);
    if (dialog) firstControl(dialog)?.focus();
  }, [busy]);
}
