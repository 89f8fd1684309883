import { setImmediate as otherWork } from 'node:timers/promises';
import { escapeHtmlLines } from '../../../shared/html.ts';
import { MAX_LETTER_TEXT } from '../mail-limits.ts';
import { htmlText } from './html-text.ts';
import { decodable, decoderFor } from './letter-charset.ts';

export type LetterText = {
  kind: 'plain' | 'html';
  text: string;
  /** Equal for texts that say the same thing in different forms. */
  saying: unknown;
};

/** Short enough texts come and go in memory that is there already: new memory costs more than the decoding. */
const SLICE = 32_768;

/** No language puts more marks on one letter, and a browser takes minutes to place thousands. */
const PILED_MARKS = /(\p{M}{8})\p{M}+/gu;
/** Leaves out the letters and signs of European languages. Found out in a twentieth of the time. */
const MAY_BE_MARKS = /[^\0-\u02ff\u0370-\u0482\u048a-\u0590\u2000-\u20cf]/;

/** Text of a letter, also when its sender named no charset or one that cannot be right. */
export async function decodeText(bytes: readonly Buffer[], charset: string | false): Promise<string> {
  const decoder = decoderFor(bytes, charset);
  const pieces: string[] = [];
  // A line end may lie on the cut between two pieces.
  let lineEnd = '';
  const add = (text: string) => {
    const piece = lineEnd + text;
    lineEnd = piece.endsWith('\r') ? '\r' : '';
    const whole = piece.slice(0, piece.length - lineEnd.length);
    pieces.push(readable(whole));
  };
  for (const chunk of bytes) {
    for (let at = 0; at < chunk.length; at += SLICE) {
      add(decoder.decode(decodable(chunk.subarray(at, at + SLICE), decoder), { stream: true }));
      if (pieces.length % 8 === 0) await otherWork();
    }
  }
  add(decoder.decode());
  return pieces.join('') + lineEnd;
}

/** Text of a letter that is short enough to be read at once. */
export function decodeShortText(bytes: Buffer, charset: string | false): string {
  const decoder = decoderFor([bytes], charset);
  return readable(decoder.decode(decodable(bytes, decoder)));
}

/** No reply could be sent that quotes a zero character. */
const readable = (text: string) => text.replaceAll('\r\n', '\n').replaceAll('\0', '');

async function withoutPiledMarks(text: string): Promise<string> {
  return MAY_BE_MARKS.test(text) ? inSlices(text, (slice) => slice.replace(PILED_MARKS, '$1')) : text;
}

/** Whether the same was said in plain text, so that nobody needs the HTML for it. */
export function isSaidPlainly(parts: readonly LetterText[], saying: unknown): boolean {
  return parts.some((part) => part.kind === 'plain' && part.saying === saying && isWritten(part));
}

const isWritten = ({ text }: LetterText) => text.trim() !== '';

/** The whole letter as text. */
export async function plainText(parts: readonly LetterText[]): Promise<string> {
  const texts: string[] = [];
  for (const { kind, text, saying } of parts.filter(isWritten)) {
    if (kind === 'plain') texts.push(text);
    else if (!isSaidPlainly(parts, saying)) texts.push(await htmlText(text));
  }
  return withoutPiledMarks(texts.join('\n').slice(0, MAX_LETTER_TEXT));
}

/** The whole letter as HTML, if any part of it is. */
export async function joinedHtml(parts: readonly LetterText[]): Promise<string | undefined> {
  const written = parts.filter(isWritten);
  if (!written.some(({ kind }) => kind === 'html')) return undefined;
  const inHtml = new Set(written.filter(({ kind }) => kind === 'html').map(({ saying }) => saying));
  const texts: string[] = [];
  for (const { kind, text, saying } of written) {
    if (kind === 'html') texts.push(text);
    else if (!inHtml.has(saying)) texts.push(`<div>${await inSlices(text, escapeHtmlLines)}</div>`);
  }
  return texts.join('<br>\n');
}

/** Changes a text of any length without holding up the process. */
async function inSlices(text: string, change: (slice: string) => string): Promise<string> {
  const pieces: string[] = [];
  for (let at = 0; at < text.length; at += 8 * SLICE) {
    if (at > 0) await otherWork();
    pieces.push(change(text.slice(at, at + 8 * SLICE)));
  }
  return pieces.join('');
}
