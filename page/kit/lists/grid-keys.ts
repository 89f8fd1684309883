/*
 * Moves focus among the enabled buttons of a grid, and leaves other keys, and focus outside those
 * buttons, to the browser.
 */
import type { KeyboardEvent } from 'react';

/** Moves the focus with the arrow keys in a grid with a variable number of columns. */
export function handleGridArrowKeys(event: KeyboardEvent<HTMLElement>): void {
  const grid = event.currentTarget;
  const buttons = [...grid.querySelectorAll<HTMLElement>('button:not(:disabled)')];
  const current = buttons.indexOf(document.activeElement as HTMLElement);
  if (current < 0) return;
  // The computed value lists each track, so "80px 80px 80px" gives 3.
  const columns = getComputedStyle(grid).gridTemplateColumns.split(' ').length;
  const last = buttons.length - 1;
  const targets: Record<string, number> = {
    ArrowLeft: current - 1,
    ArrowRight: current + 1,
    ArrowUp: current - columns,
    ArrowDown: current + columns,
    Home: 0,
    End: last,
  };
  const target = targets[event.key];
  if (target === undefined) return;
  event.preventDefault();
  // Clamping sends ArrowUp from index 1 with 3 columns to button 0.
  buttons[Math.max(0, Math.min(last, target))]?.focus();
}
