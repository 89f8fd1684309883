/*
 * Creates the blocks of a letter, tells their kinds apart and puts new text into them. Nothing is
 * changed in place: an edit copies the block and the array it touches, so the block that was
 * passed in stays as it was.
 */
import {
  type ComposeBlock,
  type ComposeBlockType,
  isLinkType,
  isTextType,
  type LinkBlock,
  type ListBlock,
  type TextBlock,
} from '../../../shared/compose/compose-document.ts';

export const isTextBlock = (block: ComposeBlock): block is TextBlock => isTextType(block.type);
export const isLinkBlock = (block: ComposeBlock): block is LinkBlock => isLinkType(block.type);
export const isListBlock = (block: ComposeBlock): block is ListBlock =>
  block.type === 'bulleted-list' || block.type === 'numbered-list' || block.type === 'checklist';

export const isCode = ({ type }: ComposeBlock) => type === 'code' || type === 'preformatted';

export const newParagraph = (text = ''): ComposeBlock => ({ type: 'paragraph', text });

/** Creates a block with the text in its primary field, which gets the caret first. */
export function createComposeBlock(type: ComposeBlockType, text = ''): ComposeBlock {
  // Text and link types leave here, so the switch covers only the rest. It has no default on
  // purpose of the type check: under strict null checks, a new type without a case is a compile
  // error.
  if (isTextType(type)) return { type, text };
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
  }
}

/** Returns the block with this text in its primary field. */
export function replaceBlockPrimaryText(block: ComposeBlock, text: string): ComposeBlock {
  switch (block.type) {
    case 'divider':
      return block;
    case 'bulleted-list':
    case 'numbered-list':
    case 'columns':
      // This needs a first item, because with() throws a RangeError on an empty array. The
      // replaceAt calls below change nothing in that case.
      return { ...block, items: block.items.with(0, text) };
    case 'checklist':
      return { ...block, items: replaceAt(block.items, 0, { text }) };
    case 'definition-list':
      return { ...block, items: replaceAt(block.items, 0, { term: text }) };
    case 'table':
      // Only the first cell of the first row changes; the other rows stay the same arrays.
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
  // The change is merged into the item, so { text } leaves the checked mark of a task alone. An
  // index outside the list gives an unchanged copy.
  return items.map((item, position) => (position === index ? { ...item, ...change } : item));
}
