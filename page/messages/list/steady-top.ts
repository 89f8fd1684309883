import { useLayoutEffect, useRef } from 'react';
import { LANDMARKS } from '../../workspace/landmarks.ts';

/**
 * Keeps the visible rows in place when this value changes, with which the rows get another height or order. When letters
 * only come or go above the visible ones, the browser does so by itself.
 */
export function useSteadyTop(look: unknown): void {
  const shown = useRef(look);
  // At this moment the page still shows the former rows.
  const before = shown.current === look ? undefined : visibleRows();
  useLayoutEffect(() => {
    shown.current = look;
    if (!before) return;
    const { list, scrolled, rows } = before;
    const shifts = rows.flatMap(({ row, place }) => (row.isConnected ? placeIn(list, row) - place : []));
    // Most rows move alike. A group that has moved elsewhere doesn't take the list along.
    const [alike] = [...Map.groupBy(shifts, Math.round).values()].sort((a, b) => b.length - a.length);
    if (alike?.[0] !== undefined) list.scrollTop = scrolled + alike[0];
  });
}

function visibleRows() {
  const list = document.getElementById(LANDMARKS.list);
  if (!list?.scrollTop) return undefined;
  const { scrollTop: scrolled, clientHeight } = list;
  const drawn = Array.from(list.querySelectorAll('[data-message], .message-group'), (row) => ({
    row,
    place: placeIn(list, row),
  }));
  const rows = drawn.filter(({ place }) => place >= scrolled && place < scrolled + clientHeight);
  return { list, scrolled, rows };
}

/** The distance of a row from the beginning of the list, which may be out of sight. */
const placeIn = (list: Element, row: Element) =>
  row.getBoundingClientRect().top - list.getBoundingClientRect().top + list.scrollTop;
