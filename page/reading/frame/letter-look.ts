import type { PageLook } from './messages.ts';

/** With less contrast than this, text counts as unreadable on the program's background. */
const READABLE_CONTRAST = 4.5;

/** On a dark screen, a letter designed for white is shown on a white sheet. */
const whitePaper = {
  dark: false,
  color: '#202938',
  canvas: '#fff',
  accent: '#2563eb',
  hitColor: '#2b2100',
  hitBackground: '#ffe58a',
};

/** Gives the letter the colours and the font of the page around it. */
export function applyLook(frame: HTMLIFrameElement, letter: Document, look: PageLook): void {
  delete frame.dataset.paper;
  takeColors(frame, letter, look);
  if (!look.dark || isMadeForDark(letter)) return;
  frame.dataset.paper = 'light';
  takeColors(frame, letter, { ...look, ...whitePaper });
}

function takeColors(frame: HTMLIFrameElement, letter: Document, look: PageLook): void {
  const { style } = letter.documentElement;
  // If the colour schemes of the frame and its document differ, the browser paints the frame white.
  frame.style.colorScheme = style.colorScheme = look.dark ? 'dark' : 'light';
  const values = {
    '--mail-font': look.font,
    '--mail-color': look.color,
    '--mail-canvas': look.canvas,
    '--mail-accent': look.accent,
    '--search-hit-fg': look.hitColor,
    '--search-hit-bg': look.hitBackground,
  };
  for (const [name, value] of Object.entries(values)) style.setProperty(name, value);
}

/** Returns whether the letter is readable on its present dark background. Most are designed for white. */
function isMadeForDark(letter: Document): boolean {
  const colors = letter.defaultView;
  if (!colors) return true;
  const backgrounds = new Map<Element, Color | undefined>();
  const backgroundOf = (element: Element): Color | undefined => {
    if (!backgrounds.has(element)) {
      const own = readColor(colors.getComputedStyle(element).backgroundColor);
      const isOpaque = own !== undefined && own.alpha > 0.5;
      const { parentElement } = element;
      backgrounds.set(element, isOpaque || !parentElement ? own : backgroundOf(parentElement));
    }
    return backgrounds.get(element);
  };

  const paper = backgroundOf(letter.body);
  if (paper && luminance(paper) > 0.5) return false;
  const texts = letter.createTreeWalker(letter.body, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const element = text.parentElement;
    if (!element || !text.textContent?.trim() || !element.checkVisibility()) continue;
    const color = readColor(colors.getComputedStyle(element).color);
    const background = backgroundOf(element);
    if (color?.alpha && background && contrast(color, background) < READABLE_CONTRAST) return false;
  }
  return true;
}

type Color = { red: number; green: number; blue: number; alpha: number };

/** Colours in newer notations are rare in letters and count as readable. */
function readColor(text: string): Color | undefined {
  if (!text.startsWith('rgb')) return undefined;
  const [red = 0, green = 0, blue = 0, alpha = 1] = (text.match(/[\d.]+/g) ?? []).map(Number);
  return { red, green, blue, alpha };
}

function contrast(first: Color, second: Color): number {
  const [darker = 0, lighter = 0] = [luminance(first), luminance(second)].sort((a, b) => a - b);
  return (lighter + 0.05) / (darker + 0.05);
}

function luminance({ red, green, blue }: Color): number {
  const [r = 0, g = 0, b = 0] = [red, green, blue].map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}
