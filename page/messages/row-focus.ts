import { LANDMARKS } from '../workspace/landmarks.ts';

const ROWS = '.message-row-open, .message-group > button, .draft-row, .load-more:not(:disabled)';

/** The arrow keys go from row to row, and from the search field and the heading down into the list. */
export function stepThroughRows(event: KeyboardEvent): boolean {
  const { target, altKey, ctrlKey, metaKey, shiftKey } = event;
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || altKey || ctrlKey || metaKey || shiftKey || !(target instanceof Element)) return false;
  const rows = [...document.querySelectorAll<HTMLElement>(`#${LANDMARKS.list} :is(${ROWS})`)];
  const place = rows.indexOf(target.closest('.message-row')?.querySelector(ROWS) ?? (target as HTMLElement));
  const isAbove = target.id === LANDMARKS.search || target.id === LANDMARKS.heading;
  const next = place >= 0 || (isAbove && step === 1) ? rows[place + step] : undefined;
  if (!next) return false;
  event.preventDefault();
  focusRow(next);
  return true;
}

/** The row beside that of a focused control, or without one beside that of the open letter. */
export function neighbourRow(focused?: Element): HTMLElement | null {
  const row = focused
    ? focused.closest('.message-row')
    : document.querySelector(`#${LANDMARKS.list} [data-open]`);
  const next = row?.nextElementSibling ?? row?.previousElementSibling;
  return next?.querySelector<HTMLElement>(ROWS) ?? null;
}

export function focusRow(row: HTMLElement): void {
  row.focus({ preventScroll: true });
  row.scrollIntoView({ block: 'nearest' });
}
