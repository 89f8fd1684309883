import { useLayoutEffect, useRef } from 'react';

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
