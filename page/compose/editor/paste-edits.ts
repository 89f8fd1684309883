import {
  COMPOSE_BLOCKS_MAX,
  COMPOSE_TABLE_COLUMNS,
  COMPOSE_TABLE_ROWS,
  type ComposeBlock,
} from '../../../shared/compose/compose-document.ts';
import type { BlockEdit, FieldPlace } from './block-edit.ts';
import { END } from './block-edits.ts';
import type { BlockOf } from './block-input.tsx';
import { isCode, isListBlock, isTextBlock, newParagraph } from './blocks.ts';
import { copiedBlocks } from './clipboard-blocks.ts';
import { listLines, splitItem } from './list-edits.ts';
import { itemsOf, itemText } from './list-items.ts';
import { partsToBlocks } from './pasted-blocks.ts';
import type { PastedPart } from './pasted-parts.ts';
import { pastedText } from './pasted-text.ts';
import { isDivisible, replaceRange, type TextRange } from './range-edits.ts';

type Blocks = readonly ComposeBlock[];

/** Pastes into a field, or over a selection across several. Undefined if the browser should paste plain text. */
export function pasteInto(
  blocks: Blocks,
  place: FieldPlace,
  selected: TextRange | undefined,
  clipboard: DataTransfer,
  read: readonly PastedPart[],
): BlockEdit | undefined {
  const block = blocks[place.index];
  if (!block) return undefined;
  const text = pastedText(clipboard, read).replaceAll('\r\n', '\n');
  if (!selected && block.type === 'table') return fillCells(blocks, block, place, pastedCells(read, text));
  const takesBlocks = selected || (isDivisible(block) && !isCode(block));
  const copied = takesBlocks ? copiedBlocks(clipboard) : undefined;
  const lines = listLines(text);
  if (!selected && !copied && isListBlock(block) && lines.length > 1) {
    return splitItem(blocks, block, place, lines);
  }
  const { index, field, start, end } = place;
  const range = selected ?? { from: { index, field, offset: start }, to: { index, field, offset: end } };
  const isTitle = read.length === 1 && read[0]?.type.startsWith('heading');
  // A heading pasted into a sentence becomes part of that sentence.
  if (!selected && !copied && isTitle && start + place.text.length - end > 0) return undefined;
  const parts = copied ?? (takesBlocks ? apart(partsToBlocks(read), blocks, range) : []);
  if (hasForm(parts, copied !== undefined)) {
    const edit = replaceRange(blocks, range, parts);
    return edit.blocks.length > COMPOSE_BLOCKS_MAX
      ? replaceRange(blocks, range, joinParagraphs(parts))
      : edit;
  }
  return selected && text !== '' ? replaceRange(blocks, selected, [newParagraph(text)]) : undefined;
}

/** Returns whether the block has one line, which can become part of a sentence. */
function isOneLine(block: ComposeBlock): boolean {
  if (isListBlock(block)) return block.items.length < 2;
  return !(isCode(block) && isTextBlock(block) && block.text.includes('\n'));
}

/** Adds an empty paragraph between pasted blocks, such as a list or program code, and the text around them. */
function apart(parts: Blocks, blocks: Blocks, { from, to }: TextRange): Blocks {
  const [first, last] = [parts[0], parts.at(-1)];
  if (!first || !last || (parts.length === 1 && isOneLine(first))) return parts;
  const followsText = first.type !== 'paragraph' && from.offset > 0;
  const leadsText = last.type !== 'paragraph' && to.offset < textOf(blocks[to.index], to.field).length;
  return [...(followsText ? [newParagraph()] : []), ...parts, ...(leadsText ? [newParagraph()] : [])];
}

function textOf(block: ComposeBlock | undefined, field: number): string {
  if (!block) return '';
  return isListBlock(block) ? itemText(itemsOf(block)[field] ?? '') : isTextBlock(block) ? block.text : '';
}

/** Joins neighbouring paragraphs, because a long document has more of them than a letter may have blocks. */
function joinParagraphs(parts: Blocks): ComposeBlock[] {
  const joined: ComposeBlock[] = [];
  for (const part of parts) {
    const last = joined.at(-1);
    if (part.type === 'paragraph' && last?.type === 'paragraph') {
      joined[joined.length - 1] = newParagraph(`${last.text}\n\n${part.text}`);
    } else joined.push(part);
  }
  return joined;
}

/** Returns whether pasting as plain text would lose something that the letter can hold. */
const hasForm = (parts: Blocks, isFromLetter: boolean) =>
  parts.some(({ type }) => type !== 'paragraph') || (isFromLetter && parts.length > 1);

/** Returns the copied cells. Only a spreadsheet's HTML tells a line break within a cell from a new row. */
function pastedCells(read: readonly PastedPart[], text: string): string[][] {
  const [table, ...others] = read;
  if (table?.type === 'table' && others.length === 0) return table.rows;
  if (!text.includes('\t')) return [[text]];
  return text
    .replace(/\n$/, '')
    .split('\n')
    .map((line) => line.split('\t'));
}

/** Puts the cells of a spreadsheet into the table's cells and enlarges the table if needed. */
function fillCells(
  blocks: Blocks,
  table: BlockOf<'table'>,
  { index, field }: FieldPlace,
  cells: readonly string[][],
): BlockEdit | undefined {
  const { rows } = table;
  const width = rows[0]?.length ?? 1;
  const [top, left] = [Math.floor(field / width), field % width];
  const newWidth = Math.max(width, left + Math.max(...cells.map((row) => row.length)));
  const newHeight = Math.max(rows.length, top + cells.length);
  const isOneCell = cells.flat().length < 2;
  if (isOneCell || newWidth > COMPOSE_TABLE_COLUMNS[1] || newHeight > COMPOSE_TABLE_ROWS[1]) return undefined;
  const filled = Array.from({ length: newHeight }, (_, row) =>
    Array.from(
      { length: newWidth },
      (_, column) => cells[row - top]?.[column - left] ?? rows[row]?.[column] ?? '',
    ),
  );
  const last = (top + cells.length - 1) * newWidth + left + (cells.at(-1)?.length ?? 1) - 1;
  return {
    blocks: blocks.with(index, { ...table, rows: filled }),
    index,
    field: last,
    caret: END,
  };
}
