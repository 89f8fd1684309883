/*
 * Runs the handlers for Enter, Backspace and Delete on small block lists and compares the
 * resulting blocks and caret. The table feeds one shared body, which turns a string with a bar
 * into a field place and looks the handler up by key name. A separate test covers the case where
 * the blocks stay as they are and only the caret moves.
 */
import { expect, test } from 'vitest';
import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edit.ts';
import { joinBefore, joinNext, splitBlock } from './block-edits.ts';

const text = (value: string): ComposeBlock => ({ type: 'paragraph', text: value });
const heading = (value: string): ComposeBlock => ({ type: 'heading2', text: value });
const list = (...items: string[]): ComposeBlock => ({ type: 'numbered-list', items });
const divider: ComposeBlock = { type: 'divider' };
const link: ComposeBlock = { type: 'link', text: 'План', url: '' };
const table: ComposeBlock = { type: 'table', rows: [['', '']] };

type Key = (blocks: readonly ComposeBlock[], place: FieldPlace) => BlockEdit | undefined;
/**
 * A key missing from this map gives undefined through the optional call, so its row fails at the
 * comparison of blocks instead of throwing.
 */
const KEYS: Record<string, Key> = { Enter: splitBlock, Backspace: joinBefore, Delete: joinNext };

// Each row: the key, the field's text with the caret as a bar, the blocks and the field's place; then the expected
// blocks and the place of the caret.
test.each<[string, string, ComposeBlock[], [number, number], ComposeBlock[], [number, number, number]]>([
  ['Enter', 'ра|з', [text('раз')], [0, 0], [text('ра'), text('з')], [1, 0, 0]],
  ['Enter', 'ра|з', [heading('раз'), link], [0, 0], [heading('раз'), text(''), link], [1, 0, 0]],
  ['Enter', 'а|', [list('а', 'б')], [0, 0], [list('а', 'б'), text('')], [1, 0, 0]],
  ['Enter', '|', [divider], [0, 0], [divider, text('')], [1, 0, 0]],
  ['Backspace', '|раз', [heading('раз')], [0, 0], [text('раз')], [0, 0, 0]],
  ['Backspace', '|два', [heading('раз'), text('два')], [1, 0], [heading('раздва')], [0, -1, 3]],
  ['Backspace', '|два', [list('а', 'б'), text('два')], [1, 0], [list('а', 'бдва')], [0, -1, 1]],
  ['Backspace', '|раз', [list('раз', 'два')], [0, 0], [text('раз'), list('два')], [0, 0, 0]],
  ['Backspace', '|раз', [divider, text('раз')], [1, 0], [text('раз')], [0, 0, 0]],
  ['Backspace', '|', [table, text('')], [0, 0], [text(''), text('')], [0, 0, 0]],
  ['Delete', 'раз|', [text('раз'), heading('два')], [0, 0], [text('раздва')], [0, 0, 3]],
  ['Delete', '|', [text(''), heading('два')], [0, 0], [heading('два')], [0, 0, 0]],
  ['Delete', 'а|', [list('а', 'б')], [0, 0], [list('аб')], [0, 0, 1]],
])('%s at "%s" in %j', (key, marked, blocks, [index, field], expected, [toIndex, toField, toCaret]) => {
  // Removing the bar doesn't shift the text before it, so its index is the caret offset: "ра|з"
  // gives start 2 and the value "раз".
  const start = marked.indexOf('|');
  const value = marked.replace('|', '');
  // isBlockEmpty is taken from this one field. That holds for the table row, as both of its cells
  // are empty.
  const place = { index, field, text: value, start, end: start, isBlockEmpty: value === '' };
  const edit = KEYS[key]?.(blocks, place);
  expect(edit?.blocks).toEqual(expected);
  // A handler may leave out field and caret, which then count as 0. A field of -1 passes through:
  // joining "два" to the heading "раз" gives [0, -1, 3].
  expect([edit?.index, edit?.field ?? 0, edit?.caret ?? 0]).toEqual([toIndex, toField, toCaret]);
});

test('a paragraph below a link stays, and only the caret goes up to the link', () => {
  const blocks = [link, text('дальше')];
  const place = { index: 1, field: 0, text: 'дальше', start: 0, end: 0, isBlockEmpty: false };
  // The caret isn't compared here; joinBefore sets it to END rather than to a measured offset.
  expect(joinBefore(blocks, place)).toMatchObject({ blocks, index: 0, field: -1 });
});
