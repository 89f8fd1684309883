import type { SlashQuery } from './insert-block.ts';
import { measureCarets } from './text-measure.ts';

/** An open block menu and the element that it is attached to. */
export type BlockMenuState = {
  anchor: HTMLElement;
  /** The typed slash and the words after it; undefined when the button opened the menu. */
  range: SlashQuery | undefined;
  /** The index of the highlighted choice. */
  active: number;
};

type Anchor = { x: number; top: number; bottom: number };

const MARGIN = 8;
const GAP = 4;
const WIDTH = 328;
const MAX_HEIGHT = 304;
/** With less room than this below its anchor, the menu opens above if there is more room. */
const ENOUGH_HEIGHT = 184;
const MIN_HEIGHT = 32;

/** Measures where the menu's anchor stands in the window. */
export function measureBlockMenuAnchor({ anchor, range }: BlockMenuState): Anchor {
  const box = anchor.getBoundingClientRect();
  if (!range || !(anchor instanceof HTMLTextAreaElement))
    return { x: box.left, top: box.top, bottom: box.bottom };
  const [line] = measureCarets(anchor, anchor.value.slice(0, range.start), [range.start]);
  if (!line) return { x: box.left, top: box.top, bottom: box.bottom };
  const inside = (y: number) => Math.min(Math.max(y, box.top), box.bottom);
  const top = inside(box.top + line.top - anchor.scrollTop * (anchor.currentCSSZoom ?? 1));
  return { x: box.left + line.left, top, bottom: inside(top + line.height) };
}

/** Places the menu under its anchor, or above it where there is more room. */
export function placeBlockMenu(menu: HTMLElement, { x, top, bottom }: Anchor): void {
  const zoom = menu.currentCSSZoom ?? 1;
  const { innerWidth, innerHeight } = window;
  const width = Math.min(WIDTH * zoom, innerWidth - 2 * MARGIN);
  menu.style.width = `${width / zoom}px`;
  const content = menu.scrollHeight * zoom;
  const below = innerHeight - bottom - MARGIN;
  const above = top - MARGIN;
  const opensAbove = below < Math.min(content, ENOUGH_HEIGHT * zoom) && above > below;
  const room = Math.min(MAX_HEIGHT * zoom, opensAbove ? above : below) - GAP;
  const maxHeight = Math.max(MIN_HEIGHT, room);
  menu.style.maxHeight = `${maxHeight / zoom}px`;
  const height = Math.min(content, maxHeight);
  menu.style.left = `${Math.max(MARGIN, Math.min(x, innerWidth - MARGIN - width)) / zoom}px`;
  menu.style.top = `${Math.max(MARGIN, opensAbove ? top - GAP - height : bottom + GAP) / zoom}px`;
}
