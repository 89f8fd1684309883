import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

const CONTROLS = ':is(button, input, select, textarea, a[href]):not(:disabled)';
const controlsOf = (part: Element | null) => [...(part?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])];

/**
 * Gives the focus back after a busy time of the composer. In other dialogs the keyboard goes on with what follows a control
 * that is gone. Here that may take away the file that was just attached, or send the letter, and a second Enter must do
 * neither: the next control of the same list gets the focus, or else the nearest before it.
 */
export function useKeptPlace(part: RefObject<HTMLElement | null>, busy: boolean): void {
  const place = useRef<{ control: HTMLElement; before: HTMLElement[]; after: HTMLElement[] }>(null);

  useEffect(() => {
    const element = part.current;
    if (!element) return;
    function remember({ target }: FocusEvent) {
      const control = target as HTMLElement;
      const list = control.closest('ul, fieldset');
      const controls = controlsOf(element);
      const position = controls.indexOf(control);
      place.current = {
        control,
        before: controls.slice(0, position).reverse(),
        after: controls.slice(position + 1).filter((other) => list?.contains(other)),
      };
    }
    element.addEventListener('focusin', remember);
    return () => element.removeEventListener('focusin', remember);
  }, [part]);

  useLayoutEffect(() => {
    if (busy || document.activeElement !== document.body || !place.current) return;
    const { control, before, after } = place.current;
    const usable = controlsOf(part.current);
    const near = [control, ...after, ...before].find((one) => usable.includes(one));
    (near ?? usable[0])?.focus();
  }, [part, busy]);
}
