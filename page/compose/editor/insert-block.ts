import {
  COMPOSE_BLOCKS_MAX,
  type ComposeBlock,
  type ComposeBlockType,
} from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edits.ts';
import { createComposeBlock, isListBlock, newParagraph, replaceBlockPrimaryText } from './blocks.ts';
import { itemToParagraph } from './list-edits.ts';

/** The line in which a block is being named, from its start to the caret. */
export type SlashQuery = { start: number; end: number; query: string };

/** Found when the caret's line holds nothing but a slash and a few words before it. */
export function findSlashQuery(text: string, caret: number): SlashQuery | undefined {
  if (!Number.isInteger(caret) || caret < 1 || caret > text.length) return undefined;
  const start = text.lastIndexOf('\n', caret - 1) + 1;
  const query = /^[ \t]*\/([^\r\n/]{0,64})$/.exec(text.slice(start, caret))?.[1];
  return query === undefined ? undefined : { start, end: caret, query };
}

/** No block for no text. */
export const paragraphBlocks = (text: string): ComposeBlock[] => (text === '' ? [] : [newParagraph(text)]);

/** A plain letter marks the lines that it answers. Once it consists of blocks, these are quotes. */
export function withQuotes(edit: BlockEdit): BlockEdit {
  const parts = edit.blocks.map((block) => (block.type === 'paragraph' ? readQuotes(block.text) : [block]));
  const blocks = parts.flat();
  if (blocks.length > COMPOSE_BLOCKS_MAX) return edit;
  return { ...edit, blocks, index: parts.slice(0, edit.index).flat().length };
}

function readQuotes(text: string): ComposeBlock[] {
  if (!/^>/m.test(text)) return [newParagraph(text)];
  return text
    .split(/^((?:>.*(?:\n|$))+)/m)
    .map((part) => part.replace(/^\n+/, '').trimEnd())
    .filter((part) => part !== '')
    .map((part) =>
      part.startsWith('>') ? { type: 'quote', text: part.replace(/^> ?/gm, '') } : newParagraph(part),
    );
}

/** Puts a new block after another one, or at the end when there is none. An empty paragraph gives it its place. */
export function insertBlock(
  blocks: readonly ComposeBlock[],
  after: number,
  type: ComposeBlockType,
): BlockEdit {
  const block = blocks[after];
  if (block?.type === 'paragraph' && block.text === '') {
    return { blocks: blocks.with(after, createComposeBlock(type)), index: after };
  }
  const index = block ? after + 1 : blocks.length;
  return { blocks: blocks.toSpliced(index, 0, createComposeBlock(type)), index };
}

/** Puts a new block in the place of the line that named it. */
export function replaceSlashLine(
  blocks: readonly ComposeBlock[],
  place: Pick<FieldPlace, 'index' | 'field' | 'text'>,
  range: SlashQuery,
  type: ComposeBlockType,
): BlockEdit {
  const { index, text } = place;
  const { start, end } = range;
  const block = blocks[index];
  if (block && isListBlock(block)) {
    const left = itemToParagraph(blocks, block, place);
    return replaceSlashLine(left.blocks, { ...place, index: left.index }, range, type);
  }
  if (block && block.type !== 'paragraph') {
    const rest = replaceBlockPrimaryText(block, text.slice(0, start) + text.slice(end));
    return insertBlock(blocks.with(index, rest), index, type);
  }
  const before = paragraphBlocks(text.slice(0, start).replace(/\r?\n$/, ''));
  const after = paragraphBlocks(text.slice(end).replace(/^\r?\n/, ''));
  return {
    blocks: blocks.toSpliced(index, 1, ...before, createComposeBlock(type), ...after),
    index: index + before.length,
  };
}
