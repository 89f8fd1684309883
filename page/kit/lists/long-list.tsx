import { type KeyboardEvent, type ReactNode, useLayoutEffect, useMemo, useRef } from 'react';
import { FIELDS } from '../hands/focus.ts';
import { inParts } from '../state/in-parts.ts';
import { useNearness, watchNearness } from './nearness.ts';

/** Even, for lists in two columns. */
const BLOCK_SIZE = 12;
/** These blocks fill any dialog. */
const FIRST_BLOCKS = 2;
const watchBlocks = watchNearness('300px');

type Props<Item> = {
  items: readonly Item[];
  label?: string;
  /** The search or file that the list belongs to. When it changes, the list scrolls to its top. */
  question: unknown;
  /** Returns an `EntryRow` with a key. In searchable lists memoise it, because most rows stay while the user types. */
  children: (item: Item) => ReactNode;
};

/** A list with thousands of entries that draws only the rows near the visible part. */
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
  /** Whether the first rows are visible when the list opens. */
  drawFirst?: boolean;
  /** Rows per block. Larger blocks suit very long lists that are not searched. */
  blockSize?: number;
};

/** The rows of a long list. An empty block needs a height from its `--rows`. */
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

/** Arrow keys move to the same control in the next row, Home and End to the first and last row. */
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

/** Focuses the same control some rows away, also in lists with several columns. */
function focusInRow(list: HTMLElement, row: HTMLLIElement, control: HTMLElement, step: 1 | -1): void {
  const columns = getComputedStyle(row.parentElement ?? list).gridTemplateColumns.split(' ').length;
  const rows = [...list.querySelectorAll('li')];
  const next = rows[rows.indexOf(row) + step * columns];
  if (next) controlsOf(next)[controlsOf(row).indexOf(control)]?.focus();
}

/** A distant block draws its rows only after it has been scrolled into view. */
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
