/*
 * Checks how a selection across blocks is copied and replaced, on one fixed letter. Each row sends
 * the same two ends through `blocksInRange` and `replaceRange`. Neither may change its input,
 * because all rows share `letter` and build their expectations from slices of it.
 */
import { expect, test } from 'vitest';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import { blocksInRange, replaceRange } from './range-edits.ts';

const text = (value: string): ComposeBlock => ({ type: 'paragraph', text: value });
const heading = (value: string): ComposeBlock => ({ type: 'heading2', text: value });
const list = (...items: string[]): ComposeBlock => ({ type: 'bulleted-list', items });
const table: ComposeBlock = { type: 'table', rows: [['а', 'б']] };
/**
 * The table at index 3 is the one block that can't be cut: it is copied and removed whole.
 */
const letter = [text('один'), list('два', 'три'), heading('четыре'), table, text('пять')];

/**
 * For a list, `field` is the item: [1, 1, 1] lies after the first letter of 'три'. Deleting from
 * [0, 0, 4] to there joins 'один' and 'ри' into 'одинри'.
 */
type Place = [index: number, field: number, offset: number];

// Each row: both ends of the selection, the blocks that are copied, the blocks that replace it, the resulting blocks,
// and the caret.
test.each<[Place, Place, ComposeBlock[], ComposeBlock[], ComposeBlock[], Place]>([
  [
    [0, 0, 2],
    [2, 0, 3],
    [text('ин'), list('два', 'три'), heading('чет')],
    [],
    [text('одыре'), ...letter.slice(3)],
    [0, 0, 2],
  ],
  [[0, 0, 4], [1, 1, 1], [text(''), list('два', 'т')], [], [text('одинри'), ...letter.slice(2)], [0, 0, 4]],
  [
    [0, 0, 1],
    [1, 0, 1],
    [text('дин'), list('д')],
    [],
    [text('ова'), list('три'), ...letter.slice(2)],
    [0, 0, 1],
  ],
  [
    [1, 0, 1],
    [1, 1, 2],
    [list('ва', 'тр')],
    [],
    [letter[0] as ComposeBlock, list('ди'), ...letter.slice(2)],
    [1, 0, 1],
  ],
  [[0, 0, 0], [4, 0, 4], letter, [], [text('')], [0, 0, 0]],
  [[3, 0, 0], [4, 0, 1], [table, text('п')], [], [...letter.slice(0, 3), text('ять')], [3, 0, 0]],
  [
    [0, 0, 2],
    [4, 0, 2],
    [text('ин'), ...letter.slice(1, 4), text('пя')],
    [text('!')],
    [text('од!ть')],
    [0, 0, 3],
  ],
  [
    [2, 0, 3],
    [2, 0, 3],
    [heading('')],
    [list('а', 'б')],
    [...letter.slice(0, 2), heading('чета'), list('быре'), ...letter.slice(3)],
    [3, 0, 1],
  ],
])('from %j to %j', (start, end, copied, inserted, left, caret) => {
  const [from, to] = [start, end].map(([index, field, offset]) => ({ index, field, offset }));
  // Two ends always give two places; the check is there to narrow the types.
  if (!from || !to) throw new Error('Both ends are needed');
  expect(blocksInRange(letter, { from, to })).toEqual(copied);
  const edit = replaceRange(letter, { from, to }, inserted);
  expect(edit.blocks).toEqual(left);
  // The caret belongs after the inserted blocks and before the text that follows. In the last row
  // 'б' is joined with 'ыре', and the caret stays at offset 1 of 'быре', in block 3 of the whole
  // letter.
  expect([edit.index, edit.field, edit.caret]).toEqual(caret);
});
