import { type KeyboardEvent, type ReactNode, useLayoutEffect, useMemo, useRef } from 'react';
import { FIELDS } from './focus.ts';
import { inParts } from './in-parts.ts';
import { useNearness, watchNearness } from './nearness.ts';

/** Even, for lists in two columns. */
const BLOCK_SIZE = 12;
/** More than a dialog shows. */
const FIRST_BLOCKS = 2;
const watchBlocks = watchNearness('300px');

type Props<Item> = {
  items: readonly Item[];
  label?: string;
  /** What the list answers: a search, a file. The answer to another one is read from its top. */
  question: unknown;
  /** An `EntryRow` with a key. Where one searches it is memoised: most rows stay from letter to letter. */
  children: (item: Item) => ReactNode;
};

/** Thousands of entries, of which only those near the visible part have their rows. */
export function LongList<Item>({ items, label, question, children }: Props<Item>) {
  const list = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another question begins at the top
  useLayoutEffect(() => {
    for (let place: HTMLElement | null = list.current; place; place = place.parentElement)
      place.scrollTop = 0;
  }, [question]);

  return (
    <div ref={list} role="list" className="entries long-list" aria-label={label} onKeyDown={handleRowKeys}>
      <LongListBlocks items={items}>{children}</LongListBlocks>
    </div>
  );
}

type BlocksProps<Item> = Pick<Props<Item>, 'items' | 'children'> & {
  /** Whether its beginning is in sight when it opens. */
  drawFirst?: boolean;
  /** Rows that are drawn together. Fewer, larger blocks suit entries that come by the thousand and are not searched. */
  blockSize?: number;
};

/** The rows of a long list, or of one part of it. An empty block needs a height from its `--rows`. */
export function LongListBlocks<Item>({
  items,
  drawFirst = true,
  blockSize = BLOCK_SIZE,
  children,
}: BlocksProps<Item>) {
  const blocks = useMemo(() => inParts(items, blockSize), [items, blockSize]);
  return blocks.map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the list
    <Block key={index} items={block} isFirst={drawFirst && index < FIRST_BLOCKS} row={children} />
  ));
}

type BlockProps<Item> = { items: readonly Item[]; isFirst: boolean; row: (item: Item) => ReactNode };

function Block<Item>({ items, isFirst, row }: BlockProps<Item>) {
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearness(place, watchBlocks, isFirst);
  return (
    <div ref={place} role="presentation" data-block="" style={{ '--rows': items.length }}>
      {(isNear || isFirst) && items.map(row)}
    </div>
  );
}

/** Up and down lead to the same control in the next row, Home and End to the first and the last row. */
export function handleRowKeys(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: list } = event;
  const control = event.target as HTMLElement;
  const row = control.closest('li');
  if (!row) return;
  const isTyping = control.matches('input:not([type=checkbox], [type=radio]), textarea');
  if (key === 'ArrowDown') focusInRow(list, row, control, 1);
  else if (key === 'ArrowUp') focusInRow(list, row, control, -1);
  else if ((key === 'Home' || key === 'End') && !isTyping) focusOutermostRow(list, key === 'End');
  else return;
  event.preventDefault();
}

/** Goes on to the same control some rows further, however many of them stand side by side. */
function focusInRow(list: HTMLElement, row: HTMLLIElement, control: HTMLElement, step: 1 | -1): void {
  const columns = getComputedStyle(row.parentElement ?? list).gridTemplateColumns.split(' ').length;
  const rows = [...list.querySelectorAll('li')];
  const next = rows[rows.indexOf(row) + step * columns];
  if (next) controlsOf(next)[controlsOf(row).indexOf(control)]?.focus();
}

/** Its block gets its rows only when it comes near. */
function focusOutermostRow(list: HTMLElement, isLast: boolean): void {
  const block = [...list.querySelectorAll('[data-block]')].at(isLast ? -1 : 0);
  let frames = 30;
  function reach() {
    const row = block && [...block.querySelectorAll('li')].at(isLast ? -1 : 0);
    const [control] = row ? controlsOf(row) : [];
    if (control) return control.focus();
    block?.scrollIntoView({ block: isLast ? 'end' : 'start' });
    frames -= 1;
    if (frames > 0) requestAnimationFrame(reach);
  }
  reach();
}

const controlsOf = (row: HTMLElement) => [
  ...row.querySelectorAll<HTMLElement>(`button:not(:disabled), ${FIELDS}`),
];
