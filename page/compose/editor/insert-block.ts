import type { ComposeBlock, ComposeBlockType } from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edit.ts';
import { createComposeBlock, newParagraph, replaceBlockPrimaryText } from './blocks.ts';

/** The slash and the words after it, from the start of the line to the caret. */
export type SlashQuery = { start: number; end: number; query: string };

/** Returns the query if the line holds only a slash and a few words before the caret. */
export function findSlashQuery(text: string, caret: number): SlashQuery | undefined {
  if (!Number.isInteger(caret) || caret < 1 || caret > text.length) return undefined;
  const start = text.lastIndexOf('\n', caret - 1) + 1;
  const query = /^[ \t]*\/([^\r\n/]{0,64})$/.exec(text.slice(start, caret))?.[1];
  return query === undefined ? undefined : { start, end: caret, query };
}

/** Returns one paragraph, or no block for an empty text. */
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

/** Replaces the line with the slash by a new block. In a block other than a paragraph, the new one goes below. */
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
