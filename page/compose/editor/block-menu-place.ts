import type { SlashQuery } from './blocks.ts';

/** An open menu of blocks and what it hangs from. */
export type BlockMenuState = {
  /** The block it belongs to; -1 for the plain text, or when no block ever had the focus. */
  index: number;
  anchor: HTMLElement;
  /** Present when it was opened by typing a slash. */
  range: SlashQuery | undefined;
  /** The highlighted choice. */
  active: number;
};

type Anchor = { x: number; top: number; bottom: number };

const MARGIN = 8;
const GAP = 4;
const WIDTH = 328;
const MAX_HEIGHT = 304;
/** Less room than this below, and the menu looks for more above. */
const ENOUGH_HEIGHT = 184;
const MIN_HEIGHT = 32;

/** Where the menu's anchor stands in the window. */
export function measureBlockMenuAnchor({ anchor, range }: BlockMenuState): Anchor {
  const box = anchor.getBoundingClientRect();
  if (!range || !(anchor instanceof HTMLTextAreaElement))
    return { x: box.left, top: box.top, bottom: box.bottom };
  const zoom = anchor.currentCSSZoom ?? 1;
  const line = measureLine(anchor, range.start);
  const inside = (y: number) => Math.min(Math.max(y, box.top), box.bottom);
  const top = inside(box.top + (line.top - anchor.scrollTop) * zoom);
  return {
    x: box.left + (line.left - anchor.scrollLeft) * zoom,
    top,
    bottom: inside(top + line.height * zoom),
  };
}

const COPIED_STYLES = [
  'boxSizing',
  'borderWidth',
  'borderStyle',
  'padding',
  'font',
  'lineHeight',
  'letterSpacing',
  'tabSize',
] as const;

/** A text field doesn't tell where its letters are, so a hidden copy of it is laid out and asked. */
function measureLine(field: HTMLTextAreaElement, start: number) {
  const style = getComputedStyle(field);
  const copy = document.createElement('div');
  for (const name of COPIED_STYLES) copy.style[name] = style[name];
  Object.assign(copy.style, {
    position: 'absolute',
    visibility: 'hidden',
    top: '0',
    left: '0',
    width: `${field.offsetWidth}px`,
    whiteSpace: 'pre-wrap',
    overflowWrap: 'anywhere',
  });
  const marker = document.createElement('span');
  marker.textContent = '\u200b';
  copy.append(field.value.slice(0, start), marker);
  (field.parentElement ?? document.body).append(copy);
  const { offsetTop: top, offsetLeft: left, offsetHeight } = marker;
  copy.remove();
  return { top, left, height: Number.parseFloat(style.lineHeight) || offsetHeight };
}

/** Puts the menu under its anchor, or above it where there is more room. */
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
