/**
 * Tells which pieces of words a letter has, three characters each, so that a search opens only the letters that may have
 * its words. Each piece sets one bit, and pieces share bits: a filter may promise too much, never too little.
 */
export type WordFilter = Uint8Array;

/** To be raised whenever the texts of letters are read differently or cut differently: all filters are then made anew. */
export const WORDS_VERSION = 1;

const MAX_BYTES = 2048;
const MIN_BYTES = 64;
/** With more of its bits set a filter would promise too much. */
const MAX_FILL = 0.4;
/** Of a letter that can't be read: it may have any word. */
export const ANY_WORD: WordFilter = new Uint8Array(1).fill(255);

const scratch = new Uint8Array(MAX_BYTES);

/** The length of a filter is a power of two, so that a large one can be laid over itself to halve it. */
export function wordFilter(text: string): WordFilter {
  scratch.fill(0);
  let filled = 0;
  const addPiece = (hash: number) => {
    const byte = scratch[hash >>> 3] as number;
    const bit = 1 << (hash & 7);
    if (byte & bit) return;
    scratch[hash >>> 3] = byte | bit;
    filled += 1;
  };
  forEachPiece(text, addPiece);
  for (const time of timesElsewhere(text)) forEachPiece(time, addPiece);
  let bytes = MAX_BYTES;
  for (; bytes > MIN_BYTES && filled <= (bytes / 2) * 8 * MAX_FILL; bytes /= 2) {
    for (let index = 0; index < bytes / 2; index += 1) {
      scratch[index] = (scratch[index] as number) | (scratch[index + bytes / 2] as number);
    }
  }
  return scratch.slice(0, bytes);
}

const FORWARDED_TIME = /^Дата: (\d\d)\.(\d\d)\.(\d{4}), (\d\d:\d\d:\d\d)$/gm;
const DAY_MS = 86_400_000;
/** All time zones are whole numbers of these apart. */
const ZONE_STEP_MS = 900_000;
/** The first and the last time zone of the earth are 26 hours apart. */
const DAYS_APART = [-2, -1, 0, 1, 2];

/**
 * Above a forwarded letter stands its time as the clocks here show it. These are the dates and the times that it may have
 * in other time zones, so that the letter is found there too.
 */
function timesElsewhere(text: string): string[] {
  const days = new Set<number>();
  const times = new Set<number>();
  for (const [, day, month, year, time] of text.matchAll(FORWARDED_TIME)) {
    const here = Date.parse(`${year}-${month}-${day}T${time}Z`);
    if (Number.isNaN(here)) continue;
    for (const apart of DAYS_APART) days.add(Math.floor(here / DAY_MS) + apart);
    const sinceStep = here - Math.floor(here / ZONE_STEP_MS) * ZONE_STEP_MS;
    for (let step = 0; step < DAY_MS; step += ZONE_STEP_MS) times.add(sinceStep + step);
  }
  const dateOf = (day: number) => new Date(day * DAY_MS).toISOString().slice(0, 10).split('-').reverse();
  return [
    ...Array.from(days, (day) => `${dateOf(day).join('.')},`),
    ...Array.from(times, (time) => new Date(time).toISOString().slice(11, 19)),
  ];
}

/** Adds the words of another text of the same letter. */
export function addWords(filter: WordFilter, text: string): void {
  const bits = filter.length * 8 - 1;
  forEachPiece(text, (hash) => {
    const place = hash & bits;
    filter[place >>> 3] = (filter[place >>> 3] as number) | (1 << (place & 7));
  });
}

/** The pieces that a text with this query has to have; none when the query is too short to have any. */
export function queryPieces(query: string): number[] {
  const pieces = new Set<number>();
  forEachPiece(query, (hash) => pieces.add(hash));
  return [...pieces];
}

export function mayHave(filter: WordFilter, pieces: readonly number[]): boolean {
  const bits = filter.length * 8 - 1;
  return pieces.every((hash) => {
    const place = hash & bits;
    return ((filter[place >>> 3] as number) >>> (place & 7)) & 1;
  });
}

const BREAK = 0;
const SURROGATE = 0xd800;
let folded: Uint16Array | undefined;

/** One code for all the letters that a search takes for the same, whatever their case. */
function foldedLetters(): Uint16Array {
  return Uint16Array.from({ length: 0x10000 }, (_, code) => {
    // Outside the first plane there are cases too, in the second half of a character.
    if (code >= SURROGATE && code < 0xe000) return SURROGATE;
    const letter = String.fromCharCode(code);
    // In this order also the letters meet that have two small forms, or no capital of their own.
    return /\s/.test(letter) ? BREAK : letter.toLowerCase().toUpperCase().charCodeAt(0);
  });
}

function forEachPiece(text: string, use: (hash: number) => void): void {
  folded ??= foldedLetters();
  let first = BREAK;
  let second = BREAK;
  for (let index = 0; index < text.length; index += 1) {
    const third = folded[text.charCodeAt(index)] as number;
    if (first && second && third) {
      const mixed = Math.imul(Math.imul(first, 0x9e3779b1) + second, 0x85ebca6b) + third;
      use(Math.imul(mixed ^ (mixed >>> 15), 0xc2b2ae35) >>> 18);
    }
    first = second;
    second = third;
  }
}
