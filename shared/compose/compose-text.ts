import { UserError } from '../user-error.ts';
import {
  COMPOSE_TEXT_MAX,
  type ComposeBlock,
  type ComposeDocument,
  TOO_MUCH_TEXT,
} from './compose-document.ts';

/** Returns the plain text of a normalised document. */
export function composeDocumentText(document: ComposeDocument): string {
  const text = document.blocks.map(composeBlockToText).join('\n\n');
  if (text.length > COMPOSE_TEXT_MAX) throw new UserError(TOO_MUCH_TEXT);
  return text;
}

export function composeBlockToText(block: ComposeBlock): string {
  switch (block.type) {
    case 'link':
    case 'button':
    case 'image':
    case 'video':
    case 'audio':
    case 'file':
      return joinPresent([block.text, block.url], ' — ');
    case 'quote':
      return block.text
        .split('\n')
        .map((line) => `> ${line}`)
        .join('\n');
    case 'divider':
      return '---';
    case 'bulleted-list':
      return block.items.map((item) => `- ${item}`).join('\n');
    case 'numbered-list':
      return block.items.map((item, index) => `${index + 1}. ${item}`).join('\n');
    case 'checklist':
      return block.items.map(({ text, checked }) => `[${checked ? 'x' : ' '}] ${text}`).join('\n');
    case 'table':
      return block.rows.map((row) => row.join(' | ')).join('\n');
    case 'definition-list':
      return block.items.map(({ term, definition }) => joinPresent([term, definition], ': ')).join('\n');
    case 'columns':
      return block.items.join('\n\n');
    case 'details':
      return joinPresent([block.title, block.text], '\n');
    default:
      return block.text;
  }
}

const joinPresent = (parts: string[], separator: string) =>
  parts.filter((part) => part !== '').join(separator);
