import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import type { BlockEdit } from './block-edit.ts';
import { END, joinTexts } from './block-edits.ts';
import { isCode, isLinkBlock, isListBlock, isTextBlock, newParagraph } from './blocks.ts';
import { itemsOf, itemText, withItems, withItemText } from './list-items.ts';

type Blocks = readonly ComposeBlock[];

/** A position in the letter's text: the block, the field in it, and the offset in the field's text. */
export type TextPlace = { index: number; field: number; offset: number };
/** A selection, with `from` before `to` in reading order. */
export type TextRange = { from: TextPlace; to: TextPlace };

/** Only text and lists can be partly selected. Tables and other forms are selected whole or not at all. */
export const isDivisible = (block: ComposeBlock | undefined) =>
  block !== undefined && (isTextBlock(block) || isListBlock(block));

/** Returns a copy of the selected blocks, the first and the last cut to the selection. */
export function blocksInRange(blocks: Blocks, { from, to }: TextRange): ComposeBlock[] {
  return blocks
    .slice(from.index, to.index + 1)
    .map((block, position) =>
      blockPart(
        block,
        position === 0 ? from : undefined,
        position === to.index - from.index ? to : undefined,
      ),
    );
}

/** Replaces the selection by blocks, or deletes it if there are none. The text before and after it joins. */
export function replaceRange(blocks: Blocks, { from, to }: TextRange, inserted: Blocks = []): BlockEdit {
  const [first, end] = [blocks[from.index], blocks[to.index]];
  const before = first && isDivisible(first) ? blockPart(first, undefined, from) : undefined;
  const after = end && isDivisible(end) ? blockPart(end, to, undefined) : undefined;
  const [start, ...others] = inserted;
  let joined = [before, start].reduce<Blocks>((parts, part) => (part ? joinBlocks(parts, part) : parts), []);
  joined = [...joined, ...others];
  let caret = endOf(joined);
  const last = joined.at(-1);
  if (inserted.length > 0 && last && !takesMore(last)) {
    // After a pasted table or program code, the caret goes below it, not into it.
    caret = { index: joined.length, field: 0, caret: 0 };
    joined = [...joined, after && !isEmpty(after) ? after : newParagraph()];
  } else if (after && !isEmpty(after)) joined = joinBlocks(joined, after);
  // An empty list or heading becomes an empty paragraph.
  const [only] = joined;
  if (!only || (joined.length === 1 && isEmpty(only))) joined = [newParagraph()];
  return {
    blocks: blocks.toSpliced(from.index, to.index - from.index + 1, ...joined),
    ...caret,
    index: from.index + caret.index,
  };
}

function blockPart(
  block: ComposeBlock,
  from: TextPlace | undefined,
  to: TextPlace | undefined,
): ComposeBlock {
  if (isTextBlock(block)) return { ...block, text: block.text.slice(from?.offset, to?.offset) };
  if (!isListBlock(block)) return block;
  const items = itemsOf(block).map((item, index) => {
    const start = index === from?.field ? from.offset : 0;
    const end = index === to?.field ? to.offset : undefined;
    return withItemText(item, itemText(item).slice(start, end));
  });
  return withItems(block, items.slice(from?.field, to && to.field + 1));
}

/** Adds a block. If both have running text, it continues the last line before it. */
function joinBlocks(blocks: Blocks, next: ComposeBlock): Blocks {
  const last = blocks.at(-1);
  if (!last) return [next];
  const before = blocks.slice(0, -1);
  if (isEmpty(last) && (isTextBlock(last) || last.type === next.type)) return [...before, next];
  if (isTextBlock(next)) {
    const joined = joinTexts(last, next.text);
    return joined ? [...before, joined.block] : [...blocks, next];
  }
  if (!isListBlock(next)) return [...blocks, next];
  const [item, ...rest] = itemsOf(next);
  const joined = item === undefined ? undefined : joinTexts(last, itemText(item));
  if (!joined) return [...blocks, next];
  if (isListBlock(joined.block) && joined.block.type === next.type) {
    return [...before, withItems(joined.block, [...itemsOf(joined.block), ...rest])];
  }
  return [...before, joined.block, ...(rest.length > 0 ? [withItems(next, rest)] : [])];
}

const takesMore = (block: ComposeBlock) => (isDivisible(block) && !isCode(block)) || isLinkBlock(block);

const isEmpty = (block: ComposeBlock) =>
  isTextBlock(block)
    ? block.text === ''
    : isListBlock(block) && itemsOf(block).every((item) => itemText(item) === '');

function endOf(blocks: Blocks): Pick<Required<BlockEdit>, 'index' | 'field' | 'caret'> {
  const last = blocks.at(-1);
  const index = Math.max(0, blocks.length - 1);
  if (!last) return { index, field: 0, caret: 0 };
  if (isTextBlock(last)) return { index, field: 0, caret: last.text.length };
  if (!isListBlock(last)) return { index, field: -1, caret: END };
  const items = itemsOf(last);
  return { index, field: items.length - 1, caret: itemText(items.at(-1) ?? '').length };
}
