import { type RefObject, useLayoutEffect, useRef } from 'react';
import { FIELDS } from '../kit/hands/focus.ts';

/** Moves the focus into a panel that has replaced the letter's text. */
export function useFocusInside<Panel extends HTMLElement>(): RefObject<Panel | null> {
  const panel = useRef<Panel>(null);
  useLayoutEffect(() => {
    const first = panel.current?.querySelector<HTMLElement>(`button:not(:disabled), ${FIELDS}`);
    first?.focus({ preventScroll: true });
    panel.current?.scrollIntoView();
  }, []);
  return panel;
}
