import type {
  ComposeBlock,
  ComposeBlockType,
  ComposeDocument,
} from '../../../shared/compose/compose-document.ts';
import {
  createComposeBlock,
  newParagraph,
  paragraphBlocks,
  replaceBlockPrimaryText,
  type SlashQuery,
  splitTextAtSlash,
} from './blocks.ts';

/** A changed list of blocks, and the block that the caret goes to: its start, or its end. */
export type BlockEdit = { blocks: ComposeBlock[]; index: number; atEnd?: boolean };

type Place = {
  /** The block that the menu was opened for; -1 for the plain text or none. */
  index: number;
  /** The line that named the block, when it was named by typing. */
  range: SlashQuery | undefined;
  /** What the field holds in which it was typed. */
  fieldText: string;
};

/** Puts the chosen block where the menu was opened. Plain text becomes a paragraph on the way. */
export function insertBlock(
  text: string,
  document: ComposeDocument | undefined,
  { index, range, fieldText }: Place,
  type: ComposeBlockType,
): BlockEdit {
  const blocks = document?.blocks ?? paragraphBlocks(text);
  const block = blocks[index];
  if (range && (!document || block?.type === 'paragraph')) {
    const split = splitTextAtSlash(fieldText, range, type);
    const position = document ? index : 0;
    return {
      blocks: blocks.toSpliced(position, 1, ...split.blocks),
      index: position + split.activeIndex,
    };
  }
  const position = block ? index + 1 : blocks.length;
  const inserted = blocks.toSpliced(position, 0, createComposeBlock(type));
  if (range && block) {
    const rest = fieldText.slice(0, range.start) + fieldText.slice(range.end);
    inserted[index] = replaceBlockPrimaryText(block, rest);
  }
  return { blocks: inserted, index: position };
}

/** What was selected goes; the rest of the text moves to a paragraph of its own. */
export function splitParagraph(
  blocks: readonly ComposeBlock[],
  index: number,
  text: string,
  [start, end]: readonly [number, number],
): BlockEdit {
  const halves = [newParagraph(text.slice(0, start)), newParagraph(text.slice(end))];
  return { blocks: blocks.toSpliced(index, 1, ...halves), index: index + 1 };
}

export function insertParagraphAfter(blocks: readonly ComposeBlock[], index: number): BlockEdit {
  return { blocks: blocks.toSpliced(index + 1, 0, newParagraph()), index: index + 1 };
}

/** A letter in blocks always has one. */
export function removeBlock(blocks: readonly ComposeBlock[], index: number): BlockEdit {
  const rest = blocks.toSpliced(index, 1);
  return {
    blocks: rest.length > 0 ? rest : [newParagraph()],
    index: Math.max(0, index - 1),
    atEnd: true,
  };
}
