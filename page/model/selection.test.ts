import { expect, test } from 'vitest';
import { type MessageSelection, type RowPositions, updateMessageSelection } from './selection.ts';

const positions = (rows: string): RowPositions => new Map([...rows].map((row, index) => [row, index]));
const list = positions('abcdefgh');

const steps = {
  click: { range: false, keepExisting: true, checkbox: false },
  shift: { range: true, keepExisting: false, checkbox: false },
  'ctrl+shift': { range: true, keepExisting: true, checkbox: false },
  check: { range: false, keepExisting: true, checkbox: true },
  'shift+check': { range: true, keepExisting: true, checkbox: true },
};
type Step = [keyof typeof steps, string];

/** The selected rows after these steps, which follow a plain click on `opened`. */
function selected(opened: string, ...taken: Step[]): string {
  let selection: MessageSelection = { view: 'v', keys: new Set(), mode: undefined, anchor: opened };
  for (const [name, row] of taken) selection = updateMessageSelection(selection, 'v', list, row, steps[name]);
  return [...selection.keys].sort().join('');
}

test.each<{ name: string; opened: string; taken: Step[]; rows: string }>([
  { name: 'Ctrl and a click add to the open row', opened: 'b', taken: [['click', 'd']], rows: 'bd' },
  { name: 'Ctrl and a click select the open row itself', opened: 'b', taken: [['click', 'b']], rows: 'b' },
  { name: 'a checkbox does not', opened: 'b', taken: [['check', 'd']], rows: 'd' },
  { name: 'Shift selects from the open row', opened: 'c', taken: [['shift', 'g']], rows: 'cdefg' },
  {
    name: 'another Shift click starts from the same row',
    opened: 'c',
    taken: [
      ['shift', 'g'],
      ['shift', 'e'],
    ],
    rows: 'cde',
  },
  {
    name: 'Shift on a selected checkbox takes its range out',
    opened: 'c',
    taken: [
      ['shift', 'g'],
      ['shift+check', 'e'],
    ],
    rows: 'fg',
  },
  {
    name: 'Ctrl and Shift keep what was selected elsewhere',
    opened: 'a',
    taken: [
      ['click', 'c'],
      ['click', 'f'],
      ['ctrl+shift', 'g'],
    ],
    rows: 'acfg',
  },
])('$name', ({ opened, taken, rows }) => {
  expect(selected(opened, ...taken)).toBe(rows);
});

test('a range follows the order of open groups, and a new list starts without a selection', () => {
  const before: MessageSelection = { view: 'v', keys: new Set(['x', 'a']), mode: 'manual', anchor: 'b' };
  const options = { ...steps['ctrl+shift'], rangePositions: positions('gbed') };
  const grouped = updateMessageSelection(before, 'v', list, 'e', options);
  expect(grouped).toMatchObject({ keys: new Set(['a', 'b', 'e']), mode: 'manual', anchor: 'b' });
  expect(updateMessageSelection(before, 'other', list, 'e', steps.click).keys).toEqual(new Set(['e']));
});
