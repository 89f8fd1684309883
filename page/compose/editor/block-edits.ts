import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edit.ts';
import { isListBlock, isTextBlock, newParagraph } from './blocks.ts';
import { appendToItem, itemToParagraph, joinItems } from './list-edits.ts';

type Blocks = readonly ComposeBlock[];

export const END = Number.MAX_SAFE_INTEGER;

/** Handles Enter without Shift. Undefined where Enter breaks the line within the field. */
export function splitBlock(
  blocks: Blocks,
  { index, field, text, start, end }: FieldPlace,
  hasCommand = false,
): BlockEdit | undefined {
  const type = blocks[index]?.type;
  if (type === 'paragraph') {
    const parts = [newParagraph(text.slice(0, start)), newParagraph(text.slice(end))];
    return { blocks: blocks.toSpliced(index, 1, ...parts), index: index + 1 };
  }
  // In the first field of a block, Enter starts a new paragraph below; the other fields hold several lines.
  if (hasCommand || field > 0 || type === 'code' || type === 'preformatted') return undefined;
  return { blocks: blocks.toSpliced(index + 1, 0, newParagraph()), index: index + 1 };
}

/** Handles Backspace at the start of a field: the block first becomes a plain paragraph, then joins the one before. */
export function joinBefore(blocks: Blocks, place: FieldPlace): BlockEdit | undefined {
  const { index, field, text, isBlockEmpty } = place;
  const block = blocks[index];
  if (!block) return undefined;
  if (isListBlock(block)) {
    return field > 0 ? joinItems(blocks, block, index, field) : itemToParagraph(blocks, block, place);
  }
  if (block.type !== 'paragraph') {
    if (!isTextBlock(block) && !isBlockEmpty) return undefined;
    return { blocks: blocks.with(index, newParagraph(text)), index };
  }
  const before = blocks[index - 1];
  if (!before) return text === '' && blocks.length > 1 ? removeBlock(blocks, index) : undefined;
  const joined = joinTexts(before, text);
  if (joined) {
    const { block: whole, caret } = joined;
    return { blocks: blocks.toSpliced(index - 1, 2, whole), index: index - 1, field: -1, caret };
  }
  if (text === '') return removeBlock(blocks, index);
  if (before.type === 'divider') return { blocks: blocks.toSpliced(index - 1, 1), index: index - 1 };
  return { blocks, index: index - 1, field: -1, caret: END };
}

/** Handles Delete at the end of a field. */
export function joinNext(blocks: Blocks, { index, field, text }: FieldPlace): BlockEdit | undefined {
  const block = blocks[index];
  const next = blocks[index + 1];
  if (!block) return undefined;
  if (isListBlock(block) && field < block.items.length - 1) return joinItems(blocks, block, index, field + 1);
  if (!next) return undefined;
  if (block.type === 'paragraph' && text === '') return { blocks: blocks.toSpliced(index, 1), index };
  if (next.type === 'divider') {
    return { blocks: blocks.toSpliced(index + 1, 1), index, field, caret: text.length };
  }
  const joined = isTextBlock(next) ? joinTexts(block, next.text) : undefined;
  return joined && { blocks: blocks.toSpliced(index, 2, joined.block), index, field, caret: joined.caret };
}

/** Appends text to the block's last line and returns where it begins; undefined for blocks without running text. */
export function joinTexts(
  block: ComposeBlock,
  text: string,
): { block: ComposeBlock; caret: number } | undefined {
  if (isListBlock(block)) return appendToItem(block, -1, text);
  return isTextBlock(block)
    ? { block: { ...block, text: block.text + text }, caret: block.text.length }
    : undefined;
}

/** Puts the caret at the end of the letter, in a new paragraph if the last block is something else, such as a table. */
export function continueBelow(blocks: Blocks): BlockEdit {
  const isText = blocks.at(-1)?.type === 'paragraph';
  const written = isText ? blocks : [...blocks, newParagraph()];
  return { blocks: written, index: written.length - 1, field: -1, caret: END };
}

/** Removes a block. A letter in blocks always keeps one, if only an empty paragraph. */
export function removeBlock(blocks: Blocks, index: number): BlockEdit {
  const rest = blocks.toSpliced(index, 1);
  return {
    blocks: rest.length > 0 ? rest : [newParagraph()],
    index: Math.max(0, index - 1),
    field: -1,
    caret: END,
  };
}
