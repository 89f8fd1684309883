import { COMPOSE_TEXT_MAX } from '../../../shared/compose/compose-document.ts';

/**
 * Returns the texts of a table by row and column. Undefined for a table that only arranges a page, or that has more
 * places than a letter has room for. The text of a merged cell stands in the first of its places.
 */
export function readCells(
  table: HTMLTableElement,
  readCell: (cell: HTMLTableCellElement) => string,
): string[][] | undefined {
  if (table.querySelector('table')) return undefined;
  const rows: (string | undefined)[][] = [...table.rows].map(() => []);
  let room = COMPOSE_TEXT_MAX;
  for (const [top, { cells }] of [...table.rows].entries()) {
    for (const cell of cells) {
      const { rowSpan, colSpan } = cell;
      const taken = rows[top] ?? [];
      let left = 0;
      while (taken[left] !== undefined) left += 1;
      // A `rowspan` of 0 reaches down to the last row.
      const shared = rows.slice(top, rowSpan === 0 ? undefined : top + rowSpan);
      room -= shared.length * colSpan;
      if (room < 0) return undefined;
      for (const row of shared) {
        for (let column = left; column < left + colSpan; column++) row[column] = '';
      }
      taken[left] = readCell(cell);
    }
  }
  const width = Math.max(0, ...rows.map((row) => row.length));
  const isLine = rows.length < 2 || width < 2;
  if (rows.length * width < 2 || (isLine && table.querySelector('h1, h2, h3, ul, ol'))) return undefined;
  return rows.map((row) => Array.from({ length: width }, (_, column) => row[column] ?? ''));
}
