import cyrillic from '@fontsource-variable/inter/files/inter-cyrillic-wght-normal.woff2';
import latin from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2';

const FILES = [
  { address: cyrillic, unicodeRange: 'U+301, U+400-45F, U+490-491, U+4B0-4B1, U+2116' },
  { address: latin, unicodeRange: 'U+0-2FF, U+2000-22FF' },
];

let faces: Promise<FontFace[]> | undefined;

/** A letter's frame may load nothing, not even the typeface of the program around it. It is handed over instead. */
export async function lendTypeface(letter: Document): Promise<void> {
  faces ??= Promise.all(FILES.map(readFace));
  try {
    for (const face of await faces) letter.fonts.add(face);
  } catch {
    // The letter is shown in the system's own typeface.
    faces = undefined;
  }
}

async function readFace({ address, unicodeRange }: (typeof FILES)[number]): Promise<FontFace> {
  const file = await fetch(address);
  return new FontFace('Inter Variable', await file.arrayBuffer(), { weight: '100 900', unicodeRange }).load();
}
