/** A browser takes seconds to lay out a book in one line, above all one in which languages of both directions meet. */
const LONGEST_LINE = 5_000;

/** Breaks endless lines where a word ends. No paragraph that a person wrote is that long. */
export function breakLongLines(text: string, longest = LONGEST_LINE): string[] {
  const pieces = new RegExp(`.{1,${longest - 1}}(?:\\s|$)|.{1,${longest}}`, 'gsu');
  return text.split('\n').flatMap((line) => (line.length > longest ? (line.match(pieces) ?? []) : [line]));
}
