import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

const CONTROLS = ':is(button, input, select, textarea, a[href]):not(:disabled)';
const controlsOf = (part: Element | null) => [...(part?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])];

/** For a panel that takes the place of the letter: whoever opened it goes on with the keys there. */
export function useFocusInside<Panel extends HTMLElement>(): RefObject<Panel | null> {
  const panel = useRef<Panel>(null);
  useLayoutEffect(() => {
    controlsOf(panel.current)[0]?.focus({ preventScroll: true });
    panel.current?.scrollIntoView();
  }, []);
  return panel;
}

/**
 * Gives the focus back after a busy time. When its control is gone or disabled, the next one of its list gets it, or else
 * the one before it: what follows the last list is the button that sends, and a second Enter must not reach that.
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
