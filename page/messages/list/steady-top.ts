import { useLayoutEffect, useRef } from 'react';
import { LANDMARKS } from '../../workspace/landmarks.ts';

/** Keeps the first visible row in place when the height of all rows changes. */
export function useSteadyTop(rowHeight: string): void {
  const shown = useRef(rowHeight);
  // At this moment the page still shows the former rows.
  const top = shown.current === rowHeight ? undefined : topRow();
  useLayoutEffect(() => {
    shown.current = rowHeight;
    if (top) top.list.scrollTop += placeIn(top.list, top.row) - top.place;
  });
}

function topRow() {
  const list = document.getElementById(LANDMARKS.list);
  if (!list?.scrollTop) return undefined;
  const rows = [...list.querySelectorAll('[data-message]')];
  const row = rows.find((one) => placeIn(list, one) >= 0);
  return row && { list, row, place: placeIn(list, row) };
}

const placeIn = (list: Element, row: Element) =>
  row.getBoundingClientRect().top - list.getBoundingClientRect().top;
