import type { PageLook } from './frame/messages.ts';

/** Reads the colours and the font that a letter takes over from the page. */
export function readPageLook(frame: HTMLElement): PageLook {
  const look = getComputedStyle(frame);
  // As a factor, because a fixed length would squeeze the lines of larger headings.
  const lineHeight = Number.parseFloat(look.lineHeight) / Number.parseFloat(look.fontSize);
  return {
    dark: document.documentElement.dataset.theme === 'dark',
    font: `${look.fontSize}/${lineHeight.toFixed(3)} ${look.fontFamily}`,
    color: look.color,
    canvas: look.getPropertyValue('--surface'),
    accent: look.getPropertyValue('--accent'),
    hitColor: look.getPropertyValue('--search-hit-fg'),
    hitBackground: look.getPropertyValue('--search-hit-bg'),
  };
}
