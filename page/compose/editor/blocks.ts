import {
  COMPOSE_LINK_TYPES,
  type ComposeBlock,
  type ComposeBlockType,
  type ComposeLinkType,
  type ComposeTextType,
} from '../../../shared/compose/compose-document.ts';

export const isLinkType = (type: ComposeBlockType): type is ComposeLinkType =>
  (COMPOSE_LINK_TYPES as readonly ComposeBlockType[]).includes(type);

export const newParagraph = (text = ''): ComposeBlock => ({ type: 'paragraph', text });

/** A new block with the text in its primary field, the one that gets the caret first. */
export function createComposeBlock(type: ComposeBlockType, text = ''): ComposeBlock {
  if (isLinkType(type)) return { type, text, url: '' };
  switch (type) {
    case 'divider':
      return { type };
    case 'bulleted-list':
    case 'numbered-list':
      return { type, items: [text] };
    case 'checklist':
      return { type, items: [{ text, checked: false }] };
    case 'definition-list':
      return { type, items: [{ term: text, definition: '' }] };
    case 'columns':
      return { type, items: [text, ''] };
    case 'table':
      return {
        type,
        rows: [
          [text, ''],
          ['', ''],
        ],
      };
    case 'details':
      return { type, title: '', text };
    default:
      return { type: type as ComposeTextType, text };
  }
}

/** The block with this text in its primary field. */
export function replaceBlockPrimaryText(block: ComposeBlock, text: string): ComposeBlock {
  switch (block.type) {
    case 'divider':
      return block;
    case 'bulleted-list':
    case 'numbered-list':
    case 'columns':
      return { ...block, items: block.items.with(0, text) };
    case 'checklist':
      return { ...block, items: replaceAt(block.items, 0, { text }) };
    case 'definition-list':
      return { ...block, items: replaceAt(block.items, 0, { term: text }) };
    case 'table':
      return { ...block, rows: block.rows.map((row, index) => (index === 0 ? row.with(0, text) : row)) };
    case 'details':
      return { ...block, title: text };
    default:
      return { ...block, text };
  }
}

export function replaceAt<Item extends object>(
  items: readonly Item[],
  index: number,
  change: Partial<Item>,
): Item[] {
  return items.map((item, position) => (position === index ? { ...item, ...change } : item));
}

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

/** Puts a new block in place of the line that named it. */
export function splitTextAtSlash(
  text: string,
  { start, end }: SlashQuery,
  type: ComposeBlockType,
): { blocks: ComposeBlock[]; activeIndex: number } {
  const before = paragraphBlocks(text.slice(0, start).replace(/\r?\n$/, ''));
  const after = paragraphBlocks(text.slice(end).replace(/^\r?\n/, ''));
  return { blocks: [...before, createComposeBlock(type), ...after], activeIndex: before.length };
}
