/** Browsers take seconds to lay out a very long line, above all one that mixes writing directions. */
const LONGEST_LINE = 5_000;

/** Breaks overlong lines between words. No real paragraph is that long. */
export function breakLongLines(text: string, longest = LONGEST_LINE): string[] {
  const pieces = new RegExp(`.{1,${longest - 1}}(?:\\s|$)|.{1,${longest}}`, 'gsu');
  return text.split('\n').flatMap((line) => (line.length > longest ? (line.match(pieces) ?? []) : [line]));
}
