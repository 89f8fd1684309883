/**
 * Records which pieces of words a letter contains, up to three characters each, so that a search opens only letters
 * that may match. Pieces share bits: a filter may match too often, but never misses a letter.
 */
export type WordFilter = Uint8Array;

/** Raise this number whenever texts are extracted or cut differently: all filters are then rebuilt. */
export const WORDS_VERSION = 4;

/** With these numbers a filter wrongly reports one in twenty of the pieces that a letter lacks. */
const BITS_SET = 3;
const BITS_FOR_PIECE = 6;
const MAX_BYTES = 16 * 1024;
/** Room for the pieces of sender, recipients and subject, which are added later. */
const MORE_PIECES = 150;
/** Varies the length of filters, or all letters made from one template would match the same wrong word. */
const LENGTHS = 64;
/** Matches every word; for letters that can't be read. */
export const ANY_WORD: WordFilter = new Uint8Array(1).fill(255);

/** The number of bits that identify a piece. */
const PIECE_BITS = 18;
const seen = new Uint8Array(2 ** PIECE_BITS / 8);

export function wordFilter(text: string): WordFilter {
  const pieces: number[] = [];
  const note = (piece: number) => {
    const byte = seen[piece >>> 3] as number;
    const bit = 1 << (piece & 7);
    if (byte & bit) return;
    seen[piece >>> 3] = byte | bit;
    pieces.push(piece);
  };
  forEachPiece(text, note);
  seen.fill(0);
  const bytes = Math.ceil(((pieces.length + MORE_PIECES) * BITS_FOR_PIECE) / 8);
  const filter = new Uint8Array(Math.min(bytes, MAX_BYTES) + Math.floor(Math.random() * LENGTHS));
  for (const piece of pieces) addPiece(filter, piece);
  return filter;
}

/** Adds the words of another text of the same letter. */
export function addWords(filter: WordFilter, text: string): void {
  forEachPiece(text, (piece) => addPiece(filter, piece));
}

function addPiece(filter: WordFilter, piece: number): void {
  for (let turn = 0; turn < BITS_SET; turn += 1) {
    const place = bitOf(filter, piece, turn);
    filter[place >>> 3] = (filter[place >>> 3] as number) | (1 << (place & 7));
  }
}

/** Returns the pieces that every text matching this query contains. */
export function queryPieces(query: string): number[] {
  const pieces = new Set<number>();
  for (const word of query.normalize().split(/\s+/)) {
    const longest = Math.min(word.length, LONGEST_PIECE);
    forEachPiece(word, (piece, length) => length === longest && pieces.add(piece));
  }
  return [...pieces];
}

export function mayHave(filter: WordFilter, pieces: readonly number[]): boolean {
  for (const piece of pieces) {
    for (let turn = 0; turn < BITS_SET; turn += 1) {
      const place = bitOf(filter, piece, turn);
      if ((((filter[place >>> 3] as number) >>> (place & 7)) & 1) === 0) return false;
    }
  }
  return true;
}

const MULTIPLIERS = [0x9e3779b1, 0x85ebca77, 0xc2b2ae3d] as const;

function bitOf(filter: WordFilter, piece: number, turn: number): number {
  const mixed = Math.imul(piece + 1, MULTIPLIERS[turn] as number);
  return ((mixed ^ (mixed >>> 15)) >>> 1) % (filter.length * 8);
}

const BREAK = 0;
const SURROGATE = 0xd800;
let folded: Uint16Array | undefined;

/** Maps letters that a search treats as equal, such as upper and lower case, to the same code. */
function foldedLetters(): Uint16Array {
  return Uint16Array.from({ length: 0x10000 }, (_, code) => {
    // Surrogate pairs have upper and lower case too, which differ in their second half.
    if (code >= SURROGATE && code < 0xe000) return SURROGATE;
    const letter = String.fromCharCode(code);
    // Lower case, then upper case: this also unites letters with two small forms or no capital.
    return /\s/.test(letter) ? BREAK : letter.toLowerCase().toUpperCase().charCodeAt(0);
  });
}

const LONGEST_PIECE = 3;

function forEachPiece(written: string, use: (piece: number, length: number) => void): void {
  folded ??= foldedLetters();
  // macOS stores й and é as two characters, which a search treats as one.
  const text = written.normalize();
  let first = BREAK;
  let second = BREAK;
  for (let index = 0; index < text.length; index += 1) {
    const third = folded[text.charCodeAt(index)] as number;
    if (third) {
      use(pieceOf(BREAK, BREAK, third), 1);
      if (second) use(pieceOf(BREAK, second, third), 2);
      if (second && first) use(pieceOf(first, second, third), 3);
    }
    first = second;
    second = third;
  }
}

function pieceOf(first: number, second: number, third: number): number {
  const mixed = Math.imul(Math.imul(first, 0x9e3779b1) + second, 0x85ebca6b) + third;
  return Math.imul(mixed ^ (mixed >>> 15), 0xc2b2ae35) >>> (32 - PIECE_BITS);
}
