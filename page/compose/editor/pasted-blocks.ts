import {
  COMPOSE_ITEMS,
  COMPOSE_TABLE_COLUMNS,
  COMPOSE_TABLE_ROWS,
  COMPOSE_URL_MAX,
  type ComposeBlock,
} from '../../../shared/compose/compose-document.ts';
import { composeBlockToText } from '../../../shared/compose/compose-text.ts';
import type { BlockOf } from './block-input.tsx';
import { newParagraph } from './blocks.ts';
import { isInline, parsePastedHtml, readCells, readText } from './pasted-html.ts';

const HEADINGS = {
  H1: 'heading1',
  H2: 'heading2',
  H3: 'heading3',
  H4: 'heading4',
  H5: 'heading5',
  H6: 'heading6',
} as const;

/** What a text copied from a page or a spreadsheet is made of: headings, lists, tables and paragraphs. */
export const readPastedHtml = (html: string): ComposeBlock[] => readParts(parsePastedHtml(html));

function readParts(parent: Element): ComposeBlock[] {
  const blocks: ComposeBlock[] = [];
  let line: Node[] = [];
  const endLine = () => {
    blocks.push(...readLine(line));
    line = [];
  };
  for (const node of parent.childNodes) {
    const isBlock = node instanceof Element && node.nodeName !== 'BR' && !isInline(node);
    if (!isBlock) {
      line.push(node);
      continue;
    }
    endLine();
    const item = readWordItem(node);
    const last = blocks.at(-1);
    const goesOn = item && last?.type === item.type && last.items.length < COMPOSE_ITEMS[1];
    if (goesOn) last.items.push(...item.items);
    else blocks.push(...(item ? [item] : readBlock(node)));
  }
  endLine();
  return blocks;
}

/** Word has no lists, only paragraphs that begin with a drawn mark. */
function readWordItem(element: Element): BlockOf<'bulleted-list' | 'numbered-list'> | undefined {
  const mark = element.tagName === 'P' && element.querySelector('[style*="mso-list:Ignore" i]');
  if (!mark) return undefined;
  const isNumbered = /[.)]\s*$/.test(mark.textContent);
  mark.remove();
  return { type: isNumbered ? 'numbered-list' : 'bulleted-list', items: [readText([element])] };
}

function readLine(nodes: readonly Node[]): ComposeBlock[] {
  const text = readText(nodes);
  if (text === '') return [];
  const [only, ...others] = nodes.filter((node) => readText([node]) !== '');
  // A link inside a sentence has no place of its own in a letter.
  const link = others.length === 0 && only instanceof HTMLAnchorElement ? only : undefined;
  const url = link?.getAttribute('href') ?? '';
  if (!link || !/^https?:/i.test(url) || url.length > COMPOSE_URL_MAX) return [newParagraph(text)];
  return [{ type: 'link', text: readText(link.childNodes), url }];
}

function readBlock(element: Element): ComposeBlock[] {
  const { tagName } = element;
  const text = readText([element]);
  if (Object.hasOwn(HEADINGS, tagName)) {
    return text === '' ? [] : [{ type: HEADINGS[tagName as keyof typeof HEADINGS], text }];
  }
  if (tagName === 'HR') return [{ type: 'divider' }];
  if (tagName === 'PRE') return [{ type: 'code', text: element.textContent.replace(/\n$/, '') }];
  if (tagName === 'BLOCKQUOTE') return text === '' ? [] : [{ type: 'quote', text }];
  if (tagName === 'UL' || tagName === 'OL') {
    const items = [...element.querySelectorAll('li')].map(readItem).filter((item) => item !== '');
    if (items.length >= COMPOSE_ITEMS[0] && items.length <= COMPOSE_ITEMS[1]) {
      return [{ type: tagName === 'UL' ? 'bulleted-list' : 'numbered-list', items }];
    }
  }
  const table = element instanceof HTMLTableElement ? readTable(element) : undefined;
  return table ? [table] : readParts(element);
}

/** Lists within the item have their own items. */
const readItem = (item: Element) =>
  readText([...item.childNodes].filter(({ nodeName }) => nodeName !== 'UL' && nodeName !== 'OL'));

function readTable(table: HTMLTableElement): ComposeBlock | undefined {
  const rows = readCells(table);
  const [height, width] = [rows?.length ?? 0, rows?.[0]?.length ?? 0];
  if (!rows || height * width < 2) return undefined;
  const fits = height <= COMPOSE_TABLE_ROWS[1] && width <= COMPOSE_TABLE_COLUMNS[1];
  const block: ComposeBlock = { type: 'table', rows };
  return fits ? block : { type: 'preformatted', text: composeBlockToText(block) };
}
