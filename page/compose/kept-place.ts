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

/** Gives the focus back after a busy time. When its control is gone or disabled, the one in its place gets it. */
export function useKeptPlace(part: RefObject<HTMLElement | null>, busy: boolean): void {
  const focused = useRef<HTMLElement>(null);
  const position = useRef(0);

  useEffect(() => {
    const element = part.current;
    if (!element) return;
    function remember({ target }: FocusEvent) {
      focused.current = target as HTMLElement;
      position.current = controlsOf(element).indexOf(focused.current);
    }
    element.addEventListener('focusin', remember);
    return () => element.removeEventListener('focusin', remember);
  }, [part]);

  useLayoutEffect(() => {
    if (busy || document.activeElement !== document.body) return;
    const controls = controlsOf(part.current);
    const isUsable = focused.current && controls.includes(focused.current);
    (isUsable ? focused.current : (controls[position.current] ?? controls.at(-1)))?.focus();
  }, [part, busy]);
}
