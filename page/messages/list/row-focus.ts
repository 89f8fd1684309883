import type { MessageSummary } from '../../../shared/mail/message.ts';
import { focusHome, isHidden } from '../../kit/hands/focus.ts';
import { messageKey } from '../../model/message-keys.ts';
import { LANDMARKS } from '../../workspace/landmarks.ts';

const ROWS = '.message-row-open, .message-group > button, .draft-row, .load-more:not(:disabled)';

const shownRows = () => [...document.querySelectorAll<HTMLElement>(`#${LANDMARKS.list} :is(${ROWS})`)];

/** The row that a key moves to. From the search field and the heading, the arrow leads into the list. */
export function rowByKey({ target, key }: KeyboardEvent): HTMLElement | undefined {
  const stepOf = STEPS[key];
  if (!stepOf || !(target instanceof Element)) return undefined;
  const rows = shownRows();
  const place = rows.indexOf(target.closest('.message-row')?.querySelector(ROWS) ?? (target as HTMLElement));
  const isAbove = target.id === LANDMARKS.search || target.id === LANDMARKS.heading;
  if (place < 0) return isAbove && key === 'ArrowDown' ? rows[0] : undefined;
  return rows[Math.min(rows.length - 1, Math.max(0, place + stepOf(rows[place])))];
}

const STEPS: Record<string, (row: HTMLElement | undefined) => number> = {
  ArrowDown: () => 1,
  ArrowUp: () => -1,
  PageDown: rowsInSight,
  PageUp: (row) => -rowsInSight(row),
};

/** Focuses the first or last row. Distant rows are drawn only when they come into sight, so this may take some frames. */
export function focusEdge(edge: 'first' | 'last', frames = 20): void {
  const list = document.getElementById(LANDMARKS.list);
  list?.scrollTo({ top: edge === 'first' ? 0 : list.scrollHeight });
  if (frames > 0 && list?.querySelector(`:scope > .message-section:${edge}-of-type:empty`)) {
    requestAnimationFrame(() => focusEdge(edge, frames - 1));
    return;
  }
  const rows = shownRows().filter((row) => !row.matches('.load-more'));
  const row = rows.at(edge === 'first' ? 0 : -1);
  if (row) focusRow(row);
}

/** The number of rows to move by one page, minus one, so that the last row stays visible. */
function rowsInSight(row: HTMLElement | undefined): number {
  const height = document.getElementById(LANDMARKS.list)?.clientHeight ?? 0;
  return Math.max(1, Math.floor(height / (row?.offsetHeight || height)) - 1);
}

/** Tab skips the other rows, so that the list is a single stop of the Tab key. */
export function tabPastRows({ target, shiftKey }: KeyboardEvent): void {
  const row = target instanceof Element ? target.closest('.message-row') : null;
  const stops = [...(row?.querySelectorAll('button, input') ?? [])].filter((stop) => !isHidden(stop));
  if (!row || target !== stops.at(shiftKey ? 0 : -1)) return;
  // The browser moves the focus on from here.
  document.getElementById(shiftKey ? LANDMARKS.list : LANDMARKS.listEnd)?.focus({ preventScroll: true });
}

function rowsByMessage(): Map<string | undefined, HTMLElement> {
  const rows = document.querySelectorAll<HTMLElement>(`#${LANDMARKS.list} [data-message]`);
  return new Map(Array.from(rows, (row) => [row.dataset.message, row]));
}

/** The row of the message, or the nearest one to its place in `messages`, preferably below. */
function rowNear(key: string, messages: readonly MessageSummary[]): HTMLElement | undefined {
  const rows = rowsByMessage();
  const keys = messages.map(messageKey);
  const place = keys.indexOf(key);
  const nearest = [key, ...keys.slice(place + 1), ...keys.slice(0, Math.max(0, place)).reverse()];
  const shown = nearest.find((candidate) => rows.has(candidate));
  return rows.get(shown)?.querySelector<HTMLElement>(ROWS) ?? undefined;
}

/** Focuses the row nearest to a message. */
export function focusNear(key: string, messages: readonly MessageSummary[]): void {
  const row = rowNear(key, messages);
  if (!row || isHidden(row)) {
    focusHome();
    return;
  }
  row.focus({ preventScroll: true });
  // Who uses the mouse may have scrolled the list on, and wants it to stay there.
  if (row.matches(':focus-visible')) row.scrollIntoView({ block: 'nearest' });
}

/** Focuses the row of a message. A row that was just added is drawn only some frames later. */
export function focusMessage(key: string, frames = 0): void {
  const row = rowsByMessage().get(key)?.querySelector<HTMLElement>(ROWS);
  if (row) focusRow(row);
  else if (frames > 0) requestAnimationFrame(() => focusMessage(key, frames - 1));
}

/** The list goes along when the reader goes on to another letter, unless the user has scrolled away from the last one. */
export function followReading(from: string, to: string): void {
  const rows = rowsByMessage();
  const list = document.getElementById(LANDMARKS.list)?.getBoundingClientRect();
  const last = rows.get(from)?.getBoundingClientRect();
  const isInSight = list && last && last.bottom > list.top && last.top < list.bottom;
  if (isInSight) rows.get(to)?.scrollIntoView({ block: 'nearest' });
}

export function focusRow(row: HTMLElement): void {
  row.focus({ preventScroll: true });
  row.scrollIntoView({ block: 'nearest' });
}
