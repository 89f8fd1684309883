import type { PageFont } from './frame/messages.ts';

let loaded: Promise<PageFont[]> | undefined;

/** The typeface of the page, for letters that bring none. Their frame can load nothing by itself. */
export function pageFonts(): Promise<PageFont[]> {
  loaded ??= loadFonts();
  return loaded;
}

async function loadFonts(): Promise<PageFont[]> {
  const fonts = [...document.styleSheets].flatMap((sheet) =>
    [...sheet.cssRules]
      .filter((rule) => rule instanceof CSSFontFaceRule)
      .map(({ style }) => ({ style, base: sheet.href ?? location.href })),
  );
  // The others are for rare letters, which the system's own typefaces have too.
  const needed = fonts.filter(({ style }) => style.getPropertyValue('font-display') === 'block');
  return Promise.all(
    needed.map(async ({ style, base }) => {
      const [, address = ''] = /url\("([^"]+)"\)/.exec(style.getPropertyValue('src')) ?? [];
      const file = await fetch(new URL(address, base));
      return {
        family: style.getPropertyValue('font-family').replaceAll('"', ''),
        data: await file.arrayBuffer(),
        weight: style.getPropertyValue('font-weight'),
        unicodeRange: style.getPropertyValue('unicode-range'),
      };
    }),
  );
}
