import { type RefObject, useLayoutEffect, useRef } from 'react';
import { FIELDS } from '../kit/focus.ts';

/** For a panel that takes the place of the letter: whoever opened it goes on with the keys there. */
export function useFocusInside<Panel extends HTMLElement>(): RefObject<Panel | null> {
  const panel = useRef<Panel>(null);
  useLayoutEffect(() => {
    const first = panel.current?.querySelector<HTMLElement>(`button:not(:disabled), ${FIELDS}`);
    first?.focus({ preventScroll: true });
    panel.current?.scrollIntoView();
  }, []);
  return panel;
}
