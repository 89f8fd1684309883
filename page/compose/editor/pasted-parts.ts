import {
  COMPOSE_TEXT_MAX,
  COMPOSE_URL_MAX,
  type ComposeBlock,
} from '../../../shared/compose/compose-document.ts';
import { composeBlockToText } from '../../../shared/compose/compose-text.ts';
import { hiddenAddress } from './pasted-html.ts';
import { type ListEntry, listItems } from './pasted-lists.ts';
import { readCells } from './pasted-table.ts';

/** A line of running text. `link` is there when the line is nothing but a link. */
export type PastedLine = { type: 'line'; text: string; link?: { text: string; url: string } | undefined };

/** The parts of a copied page, from top to bottom. An empty line separates paragraphs. */
export type PastedPart = PastedLine | { type: 'items'; entries: ListEntry[] } | ComposeBlock;

const BLOCKS = `address, article, aside, blockquote, caption, center, dd, details, dialog, dir, div, dl, dt, fieldset,
  figcaption, figure, footer, form, h1, h2, h3, h4, h5, h6, header, hgroup, hr, legend, li, main, menu, nav, ol, p, pre, search,
  section, summary, table, tbody, td, tfoot, th, thead, tr, ul`;
const BLOCK_TAGS = new Set(BLOCKS.toUpperCase().split(/,\s*/));

const HEADINGS = {
  H1: 'heading1',
  H2: 'heading2',
  H3: 'heading3',
  H4: 'heading4',
  H5: 'heading5',
  H6: 'heading6',
} as const;

/** Many programs copy emoji as pictures with the emoji as alternative text. */
const isEmoji = (text: string) =>
  text.length < 20 && /^(?:\p{Emoji}|\p{Emoji_Component})+$/u.test(text) && !/^[\d#*]+$/.test(text);

/** Office programs write tiny margins where they show none. */
const MIN_MARGIN = 0.01;

export function readParts(nodes: Iterable<Node>): PastedPart[] {
  const reader = new PartReader();
  for (const node of nodes) reader.read(node, false);
  return reader.end();
}

/** Returns the text as it was shown. In a cell or an item, there are no empty lines between paragraphs. */
export function partsToText(parts: readonly PastedPart[], isTight = false): string {
  const seen = isTight ? parts.filter((part) => part.type !== 'line' || part.text !== '') : parts;
  return seen
    .map((part, index) => {
      const isRunning = isTight || (part.type === 'line' && seen[index - 1]?.type === 'line');
      return `${index === 0 ? '' : isRunning ? '\n' : '\n\n'}${partToText(part)}`;
    })
    .join('');
}

function partToText(part: PastedPart): string {
  if (part.type === 'line') return part.text;
  if (part.type === 'items') return entriesToText(part.entries);
  if (part.type !== 'table') return composeBlockToText(part);
  return part.rows.map((row) => row.map((cell) => cell.replaceAll('\n', ' ')).join('\t')).join('\n');
}

export const entriesToText = (entries: readonly ListEntry[]) =>
  entries.map(({ mark, text }) => `${mark} ${text.replaceAll('\n', '\n   ')}`).join('\n');

/** Throws if the text is longer than a letter. The indents of deeply nested lists could make gigabytes of it. */
function innerText(parts: readonly PastedPart[], isTight = false): string {
  const text = partsToText(parts, isTight);
  if (text.length > COMPOSE_TEXT_MAX) throw new RangeError('The text is longer than a letter.');
  return text;
}

const tightText = (nodes: Iterable<Node>) => innerText(readParts(nodes), true);

/** Reads a page in the way that a browser lays it out: white space collapses, and blocks begin new lines. */
class PartReader {
  readonly #parts: PastedPart[] = [];
  /** Joined only at its end, because a line may come in thousands of pieces. */
  #line: string[] = [];
  /** True if the line has a non-breaking space, which makes it a line even without other text. */
  #hasBlank = false;
  #needsGap = false;
  /** The link that is the whole line so far. */
  #link: { line: string; text: string; url: string } | undefined;

  end(): PastedPart[] {
    this.#endLine();
    while (isGap(this.#parts.at(-1))) this.#parts.pop();
    return this.#parts;
  }

  read(node: Node, isKept: boolean): void {
    if (node instanceof Text) this.#write(node.data, isKept);
    if (!(node instanceof Element)) return;
    const { tagName } = node;
    if (tagName === 'BR') this.#breakLine(isKept);
    else if (node instanceof HTMLImageElement) this.#put(isEmoji(node.alt) ? node.alt : '');
    else if (node instanceof HTMLAnchorElement) this.#readLink(node, isKept);
    else if (!this.#readForm(node)) this.#readContent(node, keepsBlanks(node, isKept));
  }

  #readContent(element: Element, isKept: boolean): void {
    const isBlock = BLOCK_TAGS.has(element.tagName);
    const hasGap =
      element instanceof HTMLParagraphElement &&
      !(Number.parseFloat(element.style.marginBottom) < MIN_MARGIN);
    if (isBlock) this.#endLine(hasGap);
    for (const child of element.childNodes) this.read(child, isKept);
    if (isBlock) this.#endLine(hasGap);
  }

  /** Reads an element for which letters have a block. False for all others. */
  #readForm(element: Element): boolean {
    const { tagName, childNodes } = element;
    if (Object.hasOwn(HEADINGS, tagName)) {
      const type = HEADINGS[tagName as keyof typeof HEADINGS];
      this.#addText({ type, text: tightText(childNodes) });
    } else if (tagName === 'HR') this.#add({ type: 'divider' });
    else if (tagName === 'PRE' || isEditorCode(element))
      this.#addText({ type: 'code', text: readCode(element) });
    else if (tagName === 'BLOCKQUOTE')
      this.#addText({ type: 'quote', text: innerText(readParts(childNodes)) });
    else if (tagName === 'UL' || tagName === 'OL') {
      const items = listItems(element).map(({ mark, nodes }) => ({ mark, text: tightText(nodes) }));
      const entries = items.filter(({ text }) => text !== '');
      if (entries.length > 0) this.#add({ type: 'items', entries });
    } else return element instanceof HTMLTableElement && this.#readTable(element);
    return true;
  }

  #readTable(table: HTMLTableElement): boolean {
    const rows = readCells(table, (cell) => tightText(cell.childNodes));
    if (!rows) return false;
    this.#endLine(true);
    if (table.caption) this.#readContent(table.caption, false);
    this.#add({ type: 'table', rows });
    return true;
  }

  #readLink(link: HTMLAnchorElement, isKept: boolean): void {
    const line = this.#line;
    const before = line.length;
    const isFirst = line.every((piece) => piece.trim() === '');
    // A link with blocks inside stays one link on one line.
    if (link.firstElementChild && link.querySelector(BLOCKS))
      this.#put(tightText(link.childNodes).replaceAll('\n', ' '));
    else for (const child of link.childNodes) this.read(child, isKept);
    const words = this.#line.splice(line === this.#line ? before : 0).join('');
    const text = words.trim();
    const address = hiddenAddress(link, text);
    this.#put(address ? words.replace(/\s*$/, (blanks) => ` <${address}>${blanks}`) : words);
    const url = link.getAttribute('href') ?? '';
    if (isFirst && text !== '' && /^https?:/i.test(url) && url.length <= COMPOSE_URL_MAX) {
      this.#link = { line: this.#line.join('').trim(), text, url };
    }
  }

  #write(data: string, isKept: boolean): void {
    if (!isKept) {
      const text = data.replace(/[\s\u00a0]+/g, ' ');
      this.#hasBlank ||= data.includes('\u00a0');
      this.#put((this.#line.at(-1) ?? ' ').endsWith(' ') ? text.trimStart() : text);
      return;
    }
    for (const [index, line] of data.split(/\r\n?|\n/).entries()) {
      if (index > 0) this.#breakLine(true);
      this.#put(line.replaceAll('\u00a0', ' '));
    }
  }

  #put(text: string): void {
    if (text === '') return;
    if (this.#line.length === 0 && this.#needsGap) this.#addGap();
    this.#line.push(text);
  }

  #addGap(): void {
    this.#needsGap = false;
    const last = this.#parts.at(-1);
    if (last?.type === 'line' && last.text !== '') this.#parts.push({ type: 'line', text: '' });
  }

  #breakLine(isKept: boolean): void {
    const text = this.#line.join('').replace(/ +$/, '');
    if (text === '' && !isKept) this.#addGap();
    else {
      const link = this.#link?.line === text.trim() ? this.#link : undefined;
      this.#parts.push({ type: 'line', text, link });
    }
    this.#line = [];
    this.#hasBlank = false;
    this.#link = undefined;
  }

  #endLine(hasGap = false): void {
    if (this.#hasBlank || this.#line.some((piece) => piece.trim() !== '')) this.#breakLine(false);
    this.#line = [];
    this.#needsGap ||= hasGap;
  }

  #addText(block: ComposeBlock & { text: string }): void {
    if (block.text.trim() === '') this.#endLine();
    else this.#add(block);
  }

  #add(part: PastedPart): void {
    this.end();
    this.#needsGap = false;
    const last = this.#parts.at(-1);
    // Some programs write a separate list for each item.
    if (part.type === 'items' && last?.type === 'items') last.entries.push(...part.entries);
    else this.#parts.push(part);
  }
}

const isGap = (part: PastedPart | undefined) => part?.type === 'line' && part.text === '';

function keepsBlanks(element: Element, isKept: boolean): boolean {
  const [, own] = /white-space(?:-collapse)?:\s*([\w-]+)/i.exec(element.getAttribute('style') ?? '') ?? [];
  return own === undefined ? isKept : /^(pre|break)/i.test(own);
}

/** Code editors copy a box of lines in place of a `pre`. A single line is text, perhaps for the middle of a sentence. */
function isEditorCode(element: Element): boolean {
  const style = element.getAttribute('style') ?? '';
  const isLiteral = /white-space:\s*pre\s*(?:;|$)/i.test(style) && /monospace|courier/i.test(style);
  return isLiteral && element.childElementCount > 1;
}

function readCode(element: Element): string {
  const reader = new PartReader();
  for (const node of element.childNodes) reader.read(node, true);
  return partsToText(reader.end());
}
