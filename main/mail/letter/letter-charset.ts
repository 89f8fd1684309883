import { isAscii, isUtf8 } from 'node:buffer';
import { TextDecoder } from 'node:util';

/** The sample for guessing a charset starts at the first character that isn't ASCII. */
const SAMPLE_BYTES = 1_024;
const CYRILLIC = ['windows-1251', 'koi8-r', 'ibm866', 'iso-8859-5'];
/** Charsets with one byte per character, and UTF-8. */
const MISTAKABLE = /^(?:utf-8|windows-|iso-8859-|koi8-|ibm866)/;
/** A shorter text in an Asian charset may happen to be valid UTF-8. */
const LEAST_UTF8_LETTERS = 4;
/** Russian letters by frequency. */
const LETTERS = 'оеаинтсрвлкмдпуяыьгзбчйхжшюцщэфъё';

/**
 * Chooses the charset of a text. Many programs declare none or a wrong one, so a declaration that can't be right is ignored.
 */
export function decoderFor(bytes: readonly Buffer[], charset: string | false | undefined): TextDecoder {
  const sample = sampleOf(bytes);
  const declared = fitting(declaredDecoder(charset), bytes, sample);
  const isCertain = declared !== undefined && !MISTAKABLE.test(declared.encoding);
  if (sample.length === 0 || isCertain) return declared ?? new TextDecoder();
  if (isMostlyUtf8(sample)) return new TextDecoder();

  const guess = likeliest(sample);
  const isMeant = declared !== undefined && isPlausible(declared.encoding, sample, guess.score);
  return isMeant ? declared : new TextDecoder(isLatin(sample) ? 'windows-1252' : guess.charset);
}

/** Switches to another alphabet and back without any character between. */
const EMPTY_SWITCH = /\x1b(?:\([BIJ]|\$[@B])(?=\x1b)/g;

/** At the boundary of two Japanese texts, decoders report such a switch as damage. */
export function decodable(bytes: Buffer, { encoding }: TextDecoder): Buffer {
  if (encoding !== 'iso-2022-jp') return bytes;
  return Buffer.from(bytes.toString('latin1').replace(EMPTY_SWITCH, ''), 'latin1');
}

/** Nearly any bytes are valid in a multi-byte charset, so a declared one is checked against what it can't be. */
function fitting(
  declared: TextDecoder | undefined,
  bytes: readonly Buffer[],
  sample: Buffer,
): TextDecoder | undefined {
  if (!declared || MISTAKABLE.test(declared.encoding)) return declared;
  if (sample.length === 0) {
    const isPlain =
      declared.encoding.startsWith('utf-16') &&
      !bytes.some((piece) => /[\0-\x08]/.test(piece.toString('latin1')));
    return isPlain ? undefined : declared;
  }
  const text = new TextDecoder().decode(sample, { stream: true });
  const isUtf8 = !text.includes('\ufffd') && (text.match(/[^\0-\x7f]/g)?.length ?? 0) >= LEAST_UTF8_LETTERS;
  // ISO-2022-JP has no bytes above 127, so other bytes contradict it.
  return isUtf8 || declared.encoding === 'iso-2022-jp' ? undefined : declared;
}

function isPlausible(encoding: string, sample: Buffer, bestScore: number): boolean {
  if (encoding === 'utf-8') return false;
  if (encoding === 'windows-1252') return !hasWholeWords(sample);
  return !CYRILLIC.includes(encoding) || bestScore < 2 * Math.max(20, russianScore(sample, encoding));
}

function sampleOf(bytes: readonly Buffer[]): Buffer {
  for (const [index, chunk] of bytes.entries()) {
    for (let at = 0; at < chunk.length; at += SAMPLE_BYTES) {
      const piece = chunk.subarray(at, at + SAMPLE_BYTES);
      if (isAscii(piece)) continue;
      const start = at + piece.findIndex((byte) => byte >= 0x80);
      const sample = [chunk.subarray(start, start + SAMPLE_BYTES), ...bytes.slice(index + 1, index + 2)];
      return Buffer.concat(sample).subarray(0, SAMPLE_BYTES);
    }
  }
  return Buffer.alloc(0);
}

function declaredDecoder(charset: string | false | undefined): TextDecoder | undefined {
  // Programs that declare ASCII or nothing may still send Cyrillic.
  if (!charset || /^(?:us-?ascii|ascii|unknown.*|x-unknown|default)$/i.test(charset.trim())) return undefined;
  try {
    return new TextDecoder(charset.trim());
  } catch {
    return undefined;
  }
}

/** The last character may be cut off, or single ones damaged. */
export function isMostlyUtf8(sample: Buffer): boolean {
  if (isUtf8(sample)) return !isAscii(sample);
  const text = new TextDecoder().decode(sample, { stream: true });
  // Most texts are undamaged, which saves counting their characters.
  if (!text.includes('\ufffd')) return /[^\0-\x7f]/.test(text);
  const damaged = text.match(/\ufffd/g)?.length ?? 0;
  const whole = text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0;
  return whole > damaged;
}

/** In Latin languages accented letters stand alone between plain ones, while Cyrillic words have no ASCII letters. */
function hasWholeWords(sample: Buffer): boolean {
  const text = sample.toString('latin1');
  const count = (pattern: RegExp) => text.match(pattern)?.join('').length ?? 0;
  return count(/[\x80-\xff]{3,}/g) > count(/[\x80-\xff]/g) / 2;
}

/** Whether most non-ASCII letters stand beside ASCII ones, which never happens in Cyrillic words. */
function isLatin(sample: Buffer): boolean {
  const text = sample.toString('latin1');
  const beside = text.match(/[a-z][\x80-\xff]|[\x80-\xff][a-z]/gi) ?? [];
  const all = text.match(/[\x80-\xff]/g) ?? [];
  return beside.length > all.length / 2;
}

function likeliest(sample: Buffer): { charset: string; score: number } {
  const guesses = CYRILLIC.map((charset) => ({ charset, score: russianScore(sample, charset) }));
  return guesses.reduce((best, guess) => (guess.score > best.score ? guess : best));
}

/** Rates how much the bytes look like Russian in this charset. */
function russianScore(sample: Buffer, charset: string): number {
  let score = 0;
  let isAfterSmall = false;
  for (const character of new TextDecoder(charset).decode(sample)) {
    const letter = character.toLowerCase();
    const rank = LETTERS.indexOf(letter);
    const isSmall = rank >= 0 && character === letter;
    if (rank >= 0) score += rank < 10 ? 2 : rank < 20 ? 1 : -0.5;
    else if (/[^\0-\x7f\p{P}\s№]/u.test(character)) score -= 3;
    // In the wrong charset of a pair, capitals appear inside and at the end of words.
    if (isAfterSmall && rank >= 0 && !isSmall) score -= 3;
    isAfterSmall = isSmall;
  }
  return score;
}
