import { setImmediate as otherWork } from 'node:timers/promises';
import { escapeHtmlLines } from '../../../shared/html.ts';
import { MAX_LETTER_TEXT } from '../access/mail-limits.ts';
import { htmlText } from './html-text.ts';
import { decodable, decoderFor } from './letter-charset.ts';

export type LetterText = {
  kind: 'plain' | 'html';
  text: string;
  /** Equal for alternative versions of the same text. */
  saying: unknown;
};

/** Small slices reuse existing memory. Allocating new memory would cost more than the decoding. */
const SLICE = 32_768;

/** No language stacks this many marks on one letter, and a browser takes minutes to draw thousands. */
const PILED_MARKS = /(\p{M}{8})\p{M}+/gu;
/** Excludes European letters and signs. This test takes a twentieth of the time. */
const MAY_BE_MARKS = /[^\0-\u02ff\u0370-\u0482\u048a-\u0590\u2000-\u20cf]/;

/** Decodes a letter's text even if its charset is missing or wrong. */
export async function decodeText(bytes: readonly Buffer[], charset: string | false): Promise<string> {
  const decoder = decoderFor(bytes, charset);
  const pieces: string[] = [];
  // A line break may be split between two pieces.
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

/** Decodes a text that is short enough for one step. */
export function decodeShortText(bytes: Buffer, charset: string | false): string {
  const decoder = decoderFor([bytes], charset);
  return readable(decoder.decode(decodable(bytes, decoder)));
}

/** Zero characters are removed, because a reply that quotes them can't be sent. */
const readable = (text: string) => text.replaceAll('\r\n', '\n').replaceAll('\0', '');

async function withoutPiledMarks(text: string): Promise<string> {
  return MAY_BE_MARKS.test(text) ? inSlices(text, (slice) => slice.replace(PILED_MARKS, '$1')) : text;
}

/** Whether a plain-text version of the same content exists, so that the HTML isn't needed. */
export function isSaidPlainly(parts: readonly LetterText[], saying: unknown): boolean {
  return parts.some((part) => part.kind === 'plain' && part.saying === saying && isWritten(part));
}

const isWritten = ({ text }: LetterText) => text.trim() !== '';

export async function plainText(parts: readonly LetterText[]): Promise<string> {
  const texts: string[] = [];
  for (const { kind, text, saying } of parts.filter(isWritten)) {
    if (kind === 'plain') texts.push(text);
    else if (!isSaidPlainly(parts, saying)) texts.push(await htmlText(text));
  }
  return withoutPiledMarks(texts.join('\n').slice(0, MAX_LETTER_TEXT));
}

/** The whole letter as HTML, or undefined if all parts are plain text. */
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

/** Converts a text of any length without blocking the process. */
async function inSlices(text: string, change: (slice: string) => string): Promise<string> {
  const pieces: string[] = [];
  for (let at = 0; at < text.length; at += 8 * SLICE) {
    if (at > 0) await otherWork();
    pieces.push(change(text.slice(at, at + 8 * SLICE)));
  }
  return pieces.join('');
}
