import type { PageLook } from './frame/messages.ts';

/** What a letter in this frame takes from the page around it. */
export function readPageLook(frame: HTMLElement): PageLook {
  const look = getComputedStyle(frame);
  // A share of the type's size: as a length it would squeeze the lines of every larger heading.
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
