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
    const drawn = rows.filter(({ row }) => row.isConnected);
    const risen = drawn.filter(hasRisen);
    // A group that has moved up takes the list along only if most of the visible rows are its own.
    const [first] = risen.length > drawn.length / 2 ? risen : drawn.filter((row) => !risen.includes(row));
    if (first) list.scrollTop = scrolled + placeIn(list, first.row) - first.place;
  });
}

function visibleRows() {
  const list = document.getElementById(LANDMARKS.list);
  if (!list?.scrollTop) return undefined;
  const { scrollTop: scrolled, clientHeight } = list;
  const drawn = Array.from(list.querySelectorAll('[data-message], .message-group'), (row) => ({
    row,
    place: placeIn(list, row),
    groupAbove: row.closest('.message-group')?.previousElementSibling,
  }));
  const rows = drawn.filter(({ place }) => place >= scrolled && place < scrolled + clientHeight);
  return { list, scrolled, rows };
}

/** Whether the group of a row has passed the one that stood above it. */
function hasRisen({ row, groupAbove }: { row: Element; groupAbove: Element | null | undefined }): boolean {
  if (!groupAbove?.isConnected) return false;
  return Boolean(row.compareDocumentPosition(groupAbove) & Node.DOCUMENT_POSITION_FOLLOWING);
}

/** The distance of a row from the beginning of the list, which may be out of sight. */
const placeIn = (list: Element, row: Element) =>
  row.getBoundingClientRect().top - list.getBoundingClientRect().top + list.scrollTop;
