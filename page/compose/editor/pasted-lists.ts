const BULLET = '•';

/** An item of a copied list with the mark that was shown before it. */
export type ListEntry = { mark: string; text: string };

/** Word copies no lists, only paragraphs that begin with a mark as text. They become lists that keep these marks. */
export function gatherWordItems(page: HTMLElement): void {
  for (const sign of page.querySelectorAll('p [style*="mso-list:Ignore" i]')) {
    const line = sign.closest('p');
    if (!line) continue;
    const [, level = '1'] = /level(\d)/i.exec(line.getAttribute('style') ?? '') ?? [];
    const before = line.previousElementSibling;
    const list = before instanceof HTMLElement && before.dataset.level ? before : newList(level);
    if (list !== before) line.before(list);
    const isInner = Number(level) > Number(list.dataset.level);
    const item = document.createElement('li');
    item.dataset.mark = sign.textContent.replace(/[\s\u00a0]+/g, ' ').trim();
    sign.remove();
    item.append(...line.childNodes);
    (isInner ? innerList(list, level) : list).append(item);
    line.remove();
  }
}

function newList(level: string): HTMLElement {
  const list = document.createElement('ul');
  list.dataset.level = level;
  return list;
}

function innerList(list: Element, level: string): Element {
  const item = list.lastElementChild;
  const last = item?.lastElementChild;
  if (last instanceof HTMLElement && last.dataset.level) return last;
  const inner = newList(level);
  item?.append(inner);
  return inner;
}

/** A mark such as "1.", "а)" or "3.1", and the text after it. */
const MARKED_LINE = /^(\(?(?:\d+|\p{L}|[ivxlc]+)[.)]|\d+(?:\.\d+)+[.)]?) (.+)$/iu;

/** How many lines of the plain text are searched for the next item. */
const REACH = 300;
/** How much of an item's text is compared. The whole text of nested lists would be read again for each level. */
const BEGINNING = 200;

/** Takes marks such as "3.1." from the plain text, because HTML lists don't contain them. */
export function keepDrawnMarks(page: HTMLElement, plain: string): void {
  const lines = plain.split('\n').map((line) => {
    const text = oneLine(line);
    const [, mark, words] = MARKED_LINE.exec(text) ?? [];
    return { text, mark, words };
  });
  let next = 0;
  for (const item of page.querySelectorAll('li:not([data-mark])')) {
    const content = beginningOf(item);
    const begins = (text: string | undefined) => !!text && content.startsWith(text.slice(0, BEGINNING));
    for (const [index, { text, mark, words }] of lines.slice(next, next + REACH).entries()) {
      if (!begins(text) && !begins(words)) continue;
      if (mark && !begins(text)) item.setAttribute('data-mark', mark);
      next += index + 1;
      break;
    }
  }
}

const oneLine = (text: string) => text.replace(/[\s\u00a0]+/g, ' ').trim();

function beginningOf(item: Element): string {
  const texts = document.createTreeWalker(item, NodeFilter.SHOW_TEXT);
  let text = '';
  while (oneLine(text).length < BEGINNING && texts.nextNode()) text += texts.currentNode.nodeValue;
  return oneLine(text);
}

/** Returns the items of a list, each with its mark and its content, which may be another list. */
export function listItems(list: Element): { mark: string; nodes: Node[] }[] {
  const items: { mark: string; nodes: Node[] }[] = [];
  let number = list instanceof HTMLOListElement ? list.start - 1 : 0;
  for (const child of list.childNodes) {
    if (child instanceof HTMLLIElement) {
      number = child.hasAttribute('value') ? child.value : number + 1;
      const drawn = child.dataset.mark ?? (list.tagName === 'OL' ? drawNumber(number, child) : BULLET);
      // Other marks are symbols of some font.
      items.push({ mark: /\d|[.)]$/.test(drawn) ? drawn : BULLET, nodes: [...child.childNodes] });
    } else if (items.length > 0) items.at(-1)?.nodes.push(child);
    else if (child.textContent?.trim()) items.push({ mark: BULLET, nodes: [child] });
  }
  return items;
}

const ROMAN = {
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
};

function drawNumber(number: number, item: HTMLElement): string {
  const list = item.parentElement;
  const style = item.style.listStyleType || list?.style.listStyleType || list?.getAttribute('type') || '';
  const isUpper = /^(upper|[AI]$)/.test(style);
  const draw = (text: string) => `${isUpper ? text.toUpperCase() : text}.`;
  if (number > 0 && number <= 26 && /^a$|alpha|latin/i.test(style))
    return draw(String.fromCharCode(96 + number));
  if (number <= 0 || !/^i$|roman/i.test(style)) return `${number}.`;
  let [left, text] = [number, ''];
  for (const [sign, value] of Object.entries(ROMAN)) {
    for (; left >= value; left -= value) text += sign;
  }
  return draw(text);
}

/** A list that a letter can show, or text if the letter can't show its numbers. */
export type ShownList = { type: 'bulleted-list' | 'numbered-list' | 'text'; entries: ListEntry[] };

/**
 * Decides which lists stay lists. A letter counts every list from 1, so a list with other numbers becomes text. If
 * one list continues the numbers of another after some text, all numbered lists become text.
 */
export function showLists(lists: readonly (readonly ListEntry[])[], maxItems: number): ShownList[][] {
  const runs = lists.map(splitByKind);
  const numbered = runs.flat().filter(({ type }) => type !== 'bulleted-list');
  const isSplit = numbered.some(({ entries }) => numberOf(entries[0]) > 1);
  return runs.map((run, index) => {
    const isShown = run.every(
      ({ type, entries }) =>
        entries.length <= maxItems && (type === 'bulleted-list' || (type === 'numbered-list' && !isSplit)),
    );
    return isShown ? run : [{ type: 'text', entries: [...(lists[index] ?? [])] }];
  });
}

/** 0 for a bullet; NaN for letters and for numbers such as 3.1. */
const numberOf = (entry: ListEntry | undefined) =>
  entry?.mark === BULLET
    ? 0
    : /^\d+[.)]?$/.test(entry?.mark ?? '')
      ? Number.parseInt(entry?.mark ?? '', 10)
      : Number.NaN;

function splitByKind(entries: readonly ListEntry[]): ShownList[] {
  const parts: ShownList[] = [];
  for (const entry of entries) {
    const number = numberOf(entry);
    const type = number === 0 ? 'bulleted-list' : Number.isNaN(number) ? 'text' : 'numbered-list';
    const last = parts.at(-1);
    const isNext = type !== 'numbered-list' || number === numberOf(last?.entries.at(-1)) + 1;
    if (last?.type === type && isNext) last.entries.push(entry);
    else parts.push({ type, entries: [entry] });
  }
  return parts;
}
