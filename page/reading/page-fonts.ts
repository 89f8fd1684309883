/*
 * Fetches two font files and shares their bytes among the callers through one promise.
 */
import cyrillic from '@fontsource-variable/inter/files/inter-cyrillic-wght-normal.woff2';
import latin from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2';
import type { PageFont } from './frame/messages.ts';

const FILES = [
  { address: cyrillic, unicodeRange: 'U+20, U+A0, U+301, U+400-45F, U+490-491, U+4B0-4B1, U+2116' },
  { address: latin, unicodeRange: 'U+0-1F, U+21-9F, U+A1-2FF, U+2000-22FF' },
];

/**
 * Holds the promise and not its result, so calls made during loading join the same requests.
 */
let fonts: Promise<PageFont[]> | undefined;

/** Loads the program's fonts for letters, whose frames may not load anything themselves. */
export function pageFonts(): Promise<PageFont[]> {
  fonts ??= Promise.all(FILES.map(readFont)).catch((failure: unknown) => {
    // The next letter tries again.
    fonts = undefined;
    throw failure;
  });
  return fonts;
}

async function readFont({ address, unicodeRange }: (typeof FILES)[number]): Promise<PageFont> {
  const file = await fetch(address);
  // fetch also resolves for statuses such as 500, so without this check an error page would pass
  // as font data.
  if (!file.ok) throw new Error(`${address}: ${file.status}`);
  return { family: 'Inter Variable', data: await file.arrayBuffer(), weight: '100 900', unicodeRange };
}
