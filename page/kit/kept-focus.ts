import { useLayoutEffect, useRef } from 'react';
import { firstControl, focusedControl, isFocusLost } from './focus.ts';

/** Gives the focus back to the control that had it before everything was disabled. */
export function useKeptFocus(busy: boolean): void {
  const focused = useRef<Element>(null);
  useLayoutEffect(() => {
    if (busy) {
      focused.current = focusedControl();
      return;
    }
    const control = focused.current;
    if (!(control instanceof HTMLElement) || !isFocusLost()) return;
    control.focus();
    // What takes the place of a control that is gone is the dialog's own business.
    if (!isFocusLost() || !control.isConnected) return;
    // This one is still disabled. The keyboard goes on where its part of the dialog begins.
    const section = control.closest('section');
    if (section) firstControl(section)?.focus();
    const dialog = [...document.querySelectorAll<HTMLElement>('[role="dialog"]')].at(-1);
    if (dialog && isFocusLost()) firstControl(dialog)?.focus();
  }, [busy]);
}
