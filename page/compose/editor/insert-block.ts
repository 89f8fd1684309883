import type { ComposeBlock, ComposeBlockType } from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edits.ts';
import { createComposeBlock, newParagraph, replaceBlockPrimaryText } from './blocks.ts';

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

/** Puts a new block after another one, or at the end when there is none. */
export function insertBlock(
  blocks: readonly ComposeBlock[],
  after: number,
  type: ComposeBlockType,
): BlockEdit {
  const index = after < 0 ? blocks.length : after + 1;
  return { blocks: blocks.toSpliced(index, 0, createComposeBlock(type)), index };
}

/** Puts a new block in the place of the line that named it; after another kind of block than a paragraph. */
export function replaceSlashLine(
  blocks: readonly ComposeBlock[],
  { index, text }: Pick<FieldPlace, 'index' | 'text'>,
  { start, end }: SlashQuery,
  type: ComposeBlockType,
): BlockEdit {
  const block = blocks[index];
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
