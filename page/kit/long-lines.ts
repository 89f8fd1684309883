/** A browser takes seconds to lay out a book in one line, above all one in which languages of both directions meet. */
const LONGEST_LINE = 5_000;
const PIECE = new RegExp(`.{1,${LONGEST_LINE - 1}}(?:\\s|$)|.{1,${LONGEST_LINE}}`, 'gsu');

/** Breaks endless lines where a word ends. No paragraph that a person wrote is that long. */
export function breakLongLines(text: string): string[] {
  return text
    .split('\n')
    .flatMap((line) => (line.length > LONGEST_LINE ? (line.match(PIECE) ?? []) : [line]));
}
