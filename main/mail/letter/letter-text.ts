import { setImmediate as otherWork } from 'node:timers/promises';
import { escapeHtmlLines } from '../../../shared/html.ts';
import { MAX_LETTER_TEXT } from '../mail-limits.ts';
import { htmlText } from './html-text.ts';
import { decoderFor } from './letter-charset.ts';

export type LetterText = {
  kind: 'plain' | 'html';
  text: string;
  /** The same for texts that say the same thing in different forms. */
  saying: unknown;
};

/** Short enough texts come and go in memory that is there already: new memory costs more than the decoding. */
const SLICE = 32_768;

/** No language puts more marks on one letter, and a browser takes minutes to place thousands. */
const PILED_MARKS = /(\p{M}{8})\p{M}+/gu;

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
    // No reply could be sent that quotes a zero character.
    pieces.push(whole.replaceAll('\r\n', '\n').replaceAll('\0', ''));
  };
  for (const chunk of bytes) {
    for (let at = 0; at < chunk.length; at += SLICE) {
      add(decoder.decode(chunk.subarray(at, at + SLICE), { stream: true }));
      if (pieces.length % 8 === 0) await otherWork();
    }
  }
  add(decoder.decode());
  return pieces.join('') + lineEnd;
}

async function withoutPiledMarks(text: string): Promise<string> {
  const pieces: string[] = [];
  for (let at = 0; at < text.length; at += 8 * SLICE) {
    pieces.push(text.slice(at, at + 8 * SLICE).replace(PILED_MARKS, '$1'));
    await otherWork();
  }
  return pieces.join('');
}

/** The whole letter as text and, if any part of it is HTML, as HTML. */
export async function joinTexts(
  parts: readonly LetterText[],
): Promise<{ text: string; html: string | undefined }> {
  const written = parts.filter(({ text }) => text.trim() !== '');
  const said = Map.groupBy(written, ({ saying }) => saying);
  const shown = (kind: LetterText['kind']) =>
    written.filter(
      (part) => part.kind === kind || !said.get(part.saying)?.some((other) => other.kind === kind),
    );
  const texts: string[] = [];
  for (const { kind, text } of shown('plain')) texts.push(kind === 'plain' ? text : await htmlText(text));
  const text = await withoutPiledMarks(texts.join('\n').slice(0, MAX_LETTER_TEXT));
  if (!written.some(({ kind }) => kind === 'html')) return { text, html: undefined };
  const html = shown('html').map((part) =>
    part.kind === 'html' ? part.text : `<div>${escapeHtmlLines(part.text)}</div>`,
  );
  return { text, html: html.join('<br>\n') };
}
