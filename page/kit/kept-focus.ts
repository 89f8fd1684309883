import { useLayoutEffect, useRef } from 'react';

/** Focuses the place that the screen keeps for when what had the focus is gone. */
export function focusHome(): void {
  document.querySelector<HTMLElement>('[data-focus-home]')?.focus({ preventScroll: true });
}

/** Gives the focus back to the control that had it before everything was disabled. */
export function useKeptFocus(busy: boolean): void {
  const focused = useRef<Element>(null);
  useLayoutEffect(() => {
    // A control that was disabled just now still has the focus until the screen is drawn.
    if (busy) focused.current = document.activeElement;
    else if (document.activeElement === document.body && focused.current instanceof HTMLElement) {
      focused.current.focus();
    }
  }, [busy]);
}
