import {
  COMPOSE_ITEMS,
  type ComposeBlock,
  type ListBlock,
} from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edit.ts';
import { newParagraph } from './blocks.ts';
import { itemsOf, itemText, type ListItem, newItem, withItems, withItemText } from './list-items.ts';

type Blocks = readonly ComposeBlock[];

/** Replaces the selection within an item by the lines. Each further line becomes an item of its own, not yet ticked. */
export function splitItem(
  blocks: Blocks,
  block: ListBlock,
  { index, field, text, start, end }: FieldPlace,
  lines: readonly string[] = ['', ''],
): BlockEdit | undefined {
  const [first = '', ...others] = lines;
  const last = others.pop() ?? '';
  const items = itemsOf(block);
  const item = items[field];
  if (item === undefined || items.length > COMPOSE_ITEMS[1] - lines.length + 1) return undefined;
  const added = [...others, last + text.slice(end)].map((line) => newItem(block, line));
  const changed = items.toSpliced(field, 1, withItemText(item, text.slice(0, start) + first), ...added);
  return {
    blocks: blocks.with(index, withItems(block, changed)),
    index,
    field: field + added.length,
    caret: last.length,
  };
}

/** Turns an item into a paragraph. The items after it become a list of their own. */
export function itemToParagraph(
  blocks: Blocks,
  block: ListBlock,
  { index, field, text }: Pick<FieldPlace, 'index' | 'field' | 'text'>,
): BlockEdit {
  const items = itemsOf(block);
  const part = (some: readonly ListItem[]) => (some.length > 0 ? [withItems(block, some)] : []);
  const before = part(items.slice(0, field));
  const after = part(items.slice(field + 1));
  return {
    blocks: blocks.toSpliced(index, 1, ...before, newParagraph(text), ...after),
    index: index + before.length,
  };
}

/** Joins an item to the one before it. */
export function joinItems(blocks: Blocks, block: ListBlock, index: number, field: number): BlockEdit {
  const items = itemsOf(block);
  const joined = appendToItem(
    withItems(block, items.toSpliced(field, 1)),
    field - 1,
    itemText(items[field] ?? newItem(block)),
  );
  return { blocks: blocks.with(index, joined.block), index, field: field - 1, caret: joined.caret };
}

/** Appends text to an item and returns the offset where it begins. */
export function appendToItem(
  block: ListBlock,
  field: number,
  text: string,
): { block: ListBlock; caret: number } {
  const items = itemsOf(block);
  const item = items.at(field) ?? newItem(block);
  return {
    block: withItems(block, items.with(field, withItemText(item, itemText(item) + text))),
    caret: itemText(item).length,
  };
}

/** Returns the lines of a pasted text without the list marks of other programs. */
export const listLines = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.replace(/^\s*(?:[•·▪◦–*-]|\d{1,3}[.)])\s+/, '').trim())
    .filter((line) => line !== '');
