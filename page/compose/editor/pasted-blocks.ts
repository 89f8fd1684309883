/*
 * Maps the parts read from a paste to compose blocks in their order. Lines are first gathered into
 * paragraphs, then all lists are judged together, because the numbering of one can turn others
 * into text. Lists and tables over the letter's limits become text blocks instead of being cut.
 */
import {
  COMPOSE_ITEMS,
  COMPOSE_TABLE_COLUMNS,
  COMPOSE_TABLE_ROWS,
  type ComposeBlock,
} from '../../../shared/compose/compose-document.ts';
import { composeBlockToText } from '../../../shared/compose/compose-text.ts';
import type { BlockOf } from './block-input.tsx';
import { newParagraph } from './blocks.ts';
import { type ShownList, showLists } from './pasted-lists.ts';
import { entriesToText, type PastedLine, type PastedPart } from './pasted-parts.ts';

/** Turns text copied from a web page, an office program or a spreadsheet into blocks. */
export function partsToBlocks(parts: readonly PastedPart[]): ComposeBlock[] {
  const joined = joinLines(parts);
  const lists = joined.flatMap((part) => (part.type === 'items' ? [part.entries] : []));
  // Holds one result for each list, in the same order, so each `shift` below takes the blocks of
  // the list at hand.
  const shown = showLists(lists, COMPOSE_ITEMS[1]);
  return joined.flatMap((part): ComposeBlock[] => {
    if (part.type === 'lines') return [lineBlock(part.lines)];
    if (part.type === 'items') return (shown.shift() ?? []).map(listBlock);
    return [part.type === 'table' ? tableBlock(part) : part];
  });
}

type Joined = Exclude<PastedPart, PastedLine> | { type: 'lines'; lines: PastedLine[] };

/** Gathers the lines of each paragraph. */
function joinLines(parts: readonly PastedPart[]): Joined[] {
  const joined: Joined[] = [];
  // Set by an empty line, which is itself dropped: "a", "b", "", "c" give the paragraphs "a\nb"
  // and "c".
  let isNew = false;
  for (const part of parts) {
    const last = joined.at(-1);
    if (part.type === 'line') {
      if (part.text !== '') {
        if (last?.type === 'lines' && !isNew) last.lines.push(part);
        else joined.push({ type: 'lines', lines: [part] });
      }
      isNew = part.text === '';
    } else joined.push(part);
  }
  return joined;
}

function lineBlock(lines: readonly PastedLine[]): ComposeBlock {
  const [{ link } = {}] = lines;
  // A letter can't hold a link within a text, only as a block of its own.
  if (link && lines.length === 1) return { type: 'link', text: link.text, url: link.url };
  return newParagraph(lines.map(({ text }) => text).join('\n'));
}

/**
 * Only the text form writes out the marks; real list blocks drop them.
 */
const listBlock = ({ type, entries }: ShownList): ComposeBlock =>
  type === 'text' ? newParagraph(entriesToText(entries)) : { type, items: entries.map(({ text }) => text) };

function tableBlock(table: BlockOf<'table'>): ComposeBlock {
  // The first row gives the width, as `readCells` pads all rows to the same length.
  const fits =
    table.rows.length <= COMPOSE_TABLE_ROWS[1] && (table.rows[0]?.length ?? 0) <= COMPOSE_TABLE_COLUMNS[1];
  return fits ? table : { type: 'preformatted', text: composeBlockToText(table) };
}
