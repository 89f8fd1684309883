import { type RefObject, useLayoutEffect, useRef } from 'react';
import { isFocusLost } from '../kit/focus.ts';

/**
 * Keeps the keyboard where it was when its control is gone, or still disabled after a busy time. In other dialogs it goes on
 * with the next control. Here that may take away a file, put in a template or send the letter, and a second Enter must do
 * none of these: the part of the composer around the control gets the focus, from where Tab goes on.
 */
export function useKeptPlace(composer: RefObject<HTMLElement | null>, busy: boolean): void {
  /** The control that had the focus last, and what it stands in, from the inside out. */
  const place = useRef<HTMLElement[]>([]);

  useLayoutEffect(() => {
    const element = composer.current;
    if (!element) return;
    function remember({ target }: FocusEvent) {
      place.current = [];
      for (
        let part = target as HTMLElement | null;
        part && part !== element?.parentElement;
        part = part.parentElement
      ) {
        place.current.push(part);
      }
    }
    // Earlier than the dialog's own, which is made later.
    const observer = new MutationObserver(() => {
      if (!place.current[0]?.isConnected) restFocus(place.current);
    });
    observer.observe(element, { childList: true, subtree: true });
    element.addEventListener('focusin', remember);
    return () => {
      observer.disconnect();
      element.removeEventListener('focusin', remember);
    };
  }, [composer]);

  useLayoutEffect(() => {
    if (!busy && isFocusLost()) place.current[0]?.focus();
    if (!busy) restFocus(place.current);
  }, [busy]);
}

function restFocus(place: readonly HTMLElement[]): void {
  const part = place.find((one) => one.checkVisibility() && !one.matches(':disabled'));
  if (!part || !isFocusLost()) return;
  part.tabIndex = -1;
  part.focus({ preventScroll: true, focusVisible: false });
}
