import { isRecord, type JsonRecord } from '../records.ts';
import { UserError } from '../user-error.ts';

const COMPOSE_TEXT_TYPES = [
  'paragraph',
  'heading1',
  'heading2',
  'heading3',
  'heading4',
  'heading5',
  'heading6',
  'quote',
  'callout',
  'code',
  'preformatted',
  'bold',
  'italic',
  'underline',
  'strike',
  'highlight',
  'small',
  'superscript',
  'subscript',
] as const;
const LINK_TYPES = ['link', 'button', 'image', 'video', 'audio', 'file'] as const;

type ComposeTextType = (typeof COMPOSE_TEXT_TYPES)[number];
export type ComposeLinkType = (typeof LINK_TYPES)[number];

export type TextBlock = { type: ComposeTextType; text: string };
export type LinkBlock = { type: ComposeLinkType; text: string; url: string };
export type ListBlock =
  | { type: 'bulleted-list' | 'numbered-list'; items: string[] }
  | { type: 'checklist'; items: { text: string; checked: boolean }[] };

/** One block of a composed letter. */
export type ComposeBlock =
  | TextBlock
  | LinkBlock
  | ListBlock
  | { type: 'divider' }
  | { type: 'columns'; items: string[] }
  | { type: 'table'; rows: string[][] }
  | { type: 'definition-list'; items: { term: string; definition: string }[] }
  | { type: 'details'; title: string; text: string };

export type ComposeBlockType = ComposeBlock['type'];
export type ComposeDocument = { blocks: ComposeBlock[] };

/** The maximum length of one field, of a whole document and of its plain text, in UTF-16 code units. */
export const COMPOSE_TEXT_MAX = 500_000;
export const COMPOSE_BLOCKS_MAX = 200;
export const COMPOSE_URL_MAX = 4_096;
/** The minimum and maximum number of parts in a block. */
export const COMPOSE_ITEMS = [1, 200] as const;
export const COMPOSE_COLUMNS = [2, 4] as const;
export const COMPOSE_TABLE_ROWS = [1, 50] as const;
export const COMPOSE_TABLE_COLUMNS = [1, 12] as const;

export const isTextType = (type: unknown): type is ComposeTextType =>
  (COMPOSE_TEXT_TYPES as readonly unknown[]).includes(type);
export const isLinkType = (type: unknown): type is ComposeLinkType =>
  (LINK_TYPES as readonly unknown[]).includes(type);

/** Returns a checked copy with only the fields of the format; undefined stays undefined. */
export function normalizeComposeDocument(value: unknown): ComposeDocument | undefined {
  if (value === undefined) return undefined;
  const readText = createTextReader();
  const { blocks } = readObject(value);
  return { blocks: readList(blocks, 0, COMPOSE_BLOCKS_MAX).map((block) => readBlock(block, readText)) };
}

type TextReader = (value: unknown, max?: number) => string;

/** Returns a function that reads a document's texts and throws once their total length exceeds the limit. */
function createTextReader(): TextReader {
  let total = 0;
  return (value, max = COMPOSE_TEXT_MAX) => {
    if (typeof value !== 'string' || value.length > max || value.includes('\0')) throw malformed();
    total += value.length;
    if (total > COMPOSE_TEXT_MAX) throw new UserError(TOO_MUCH_TEXT);
    return value;
  };
}

function readBlock(value: unknown, readText: TextReader): ComposeBlock {
  const block = readObject(value);
  const { type } = block;
  if (isTextType(type)) return { type, text: readText(block.text) };
  if (isLinkType(type)) {
    return { type, text: readText(block.text), url: readText(block.url, COMPOSE_URL_MAX) };
  }
  switch (type) {
    case 'divider':
      return { type };
    case 'bulleted-list':
    case 'numbered-list':
      return { type, items: readList(block.items, ...COMPOSE_ITEMS).map((item) => readText(item)) };
    case 'columns':
      return { type, items: readList(block.items, ...COMPOSE_COLUMNS).map((item) => readText(item)) };
    case 'checklist':
      return { type, items: readList(block.items, ...COMPOSE_ITEMS).map((item) => readTask(item, readText)) };
    case 'table':
      return { type, rows: readRows(block.rows, readText) };
    case 'definition-list':
      return {
        type,
        items: readList(block.items, ...COMPOSE_ITEMS).map((item) => {
          const { term, definition } = readObject(item);
          return { term: readText(term), definition: readText(definition) };
        }),
      };
    case 'details':
      return { type, title: readText(block.title), text: readText(block.text) };
    default:
      throw malformed();
  }
}

function readTask(value: unknown, readText: TextReader): { text: string; checked: boolean } {
  const { text, checked } = readObject(value);
  if (typeof checked !== 'boolean') throw malformed();
  return { text: readText(text), checked };
}

function readRows(value: unknown, readText: TextReader): string[][] {
  const rows = readList(value, ...COMPOSE_TABLE_ROWS).map((row) =>
    readList(row, ...COMPOSE_TABLE_COLUMNS).map((cell) => readText(cell)),
  );
  if (rows.some((row) => row.length !== rows[0]?.length)) throw malformed();
  return rows;
}

function readList(value: unknown, min: number, max: number): unknown[] {
  if (!Array.isArray(value) || value.length < min || value.length > max) throw malformed();
  return value;
}

function readObject(value: unknown): JsonRecord {
  if (!isRecord(value)) throw malformed();
  return value;
}

const malformed = () => new UserError('Некорректные блоки письма.');
export const TOO_MUCH_TEXT = 'Слишком много текста в блоках письма.';
