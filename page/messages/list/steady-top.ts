import { useLayoutEffect, useRef } from 'react';
import { LANDMARKS } from '../../workspace/landmarks.ts';

/**
 * Keeps the visible rows in place when this value changes, with which the rows get another height or order, or the whole
 * list another place. When letters only come or go above the visible ones, the browser does so by itself.
 */
export function useSteadyTop(look: unknown): void {
  const shown = useRef(look);
  // At this moment the page still shows the former rows.
  const before = shown.current === look ? undefined : visibleRows();
  useLayoutEffect(() => {
    shown.current = look;
    if (!before) return;
    const { list, rows } = before;
    const drawn = rows.filter(({ row }) => row.isConnected);
    const risen = drawn.filter(hasRisen);
    // A group that has moved up takes the list along only if most of the visible rows are its own.
    const [first] = risen.length > drawn.length / 2 ? risen : drawn.filter((row) => !risen.includes(row));
    if (first) list.scrollTop += topOf(first.row) - first.top;
  });
}

function visibleRows() {
  const list = document.getElementById(LANDMARKS.list);
  if (!list?.scrollTop) return undefined;
  const { top: start, bottom: end } = list.getBoundingClientRect();
  const drawn = Array.from(list.querySelectorAll('[data-message], .message-group, .draft-row'), (row) => ({
    row,
    top: topOf(row),
    groupAbove: row.closest('.message-group')?.previousElementSibling,
  }));
  return { list, rows: drawn.filter(({ top }) => top >= start && top < end) };
}

/** Whether the group of a row has passed the one that stood above it. */
function hasRisen({ row, groupAbove }: { row: Element; groupAbove: Element | null | undefined }): boolean {
  if (!groupAbove?.isConnected) return false;
  return Boolean(row.compareDocumentPosition(groupAbove) & Node.DOCUMENT_POSITION_FOLLOWING);
}

const topOf = (row: Element) => row.getBoundingClientRect().top;
