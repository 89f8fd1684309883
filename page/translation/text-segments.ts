/** The translator gets no longer text at once. */
export const TRANSLATION_SEGMENT_MAX = 1_500;
const LINE_BREAK_RUN = /((?:\r\n|[\r\n\u0085\u2028\u2029])+)/;

export type TextSegment = { text: string; translate: boolean };

/** Splits a text into parts to translate and parts to keep, such as line breaks. Joined, they give the text again. */
export function splitTranslationSegments(text: string): TextSegment[] {
  return text
    .split(LINE_BREAK_RUN)
    .flatMap((part, index) => (index % 2 === 1 ? [{ text: part, translate: false }] : splitLine(part)))
    .filter((segment) => segment.text !== '');
}

function splitLine(line: string): TextSegment[] {
  const space = (text: string): TextSegment => ({ text, translate: false });
  if (line.trim() === '') return [space(line)];
  const segments = [space(leadingSpace(line))];
  const end = line.trimEnd();
  let rest = end.trimStart();
  while (rest.length > TRANSLATION_SEGMENT_MAX) {
    const cut = wordCut(rest);
    const part = rest.slice(0, cut).trimEnd();
    const after = rest.slice(cut);
    segments.push({ text: part, translate: true });
    segments.push(space(rest.slice(part.length, cut) + leadingSpace(after)));
    rest = after.trimStart();
  }
  return [...segments, { text: rest, translate: true }, space(line.slice(end.length))];
}

const leadingSpace = (text: string) => text.slice(0, text.length - text.trimStart().length);

/** Cuts between two words, unless the part would be shorter than half the limit. */
function wordCut(text: string): number {
  const longest = surrogateSafeCut(text, TRANSLATION_SEGMENT_MAX);
  let cut = longest;
  while (cut > longest / 2 && !/\s/.test(text.charAt(cut))) cut -= 1;
  return cut > longest / 2 ? cut : longest;
}

/** Moves a position that would split a surrogate pair. */
export function surrogateSafeCut(text: string, index: number): number {
  return /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(index - 1, index + 1)) ? index - 1 : index;
}
