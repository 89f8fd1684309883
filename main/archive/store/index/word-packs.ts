import { mayHave, type WordFilter } from '../letters/word-filter.ts';
import { openBytes, sealBytes } from '../sealed-record.ts';
import type { IndexDatabase } from './index-database.ts';

/** `message`: its row. */
export type LetterWords = { message: number; filter: WordFilter };

/** The filters of so many letters are sealed together, because to open them one by one takes several times as long. */
const FULL_PACK = 24;
const IDENTITY = 'velmora-mail/archive/word-pack/v1';
/** Before each filter stand its message and its length. */
const HEAD_BYTES = 8;

/** Stores the filters of letters, in the transaction of its caller. */
export function writeWords(index: IndexDatabase, letters: readonly LetterWords[]): void {
  if (letters.length === 0) return;
  const { sql } = index;
  const written = new Set(letters.map(({ message }) => message));
  const joined = letters.length < FULL_PACK ? lastPack(index) : [];
  const all = [...joined.filter(({ message }) => !written.has(message)), ...letters];
  const data = sealBytes(index.keys.metadata, IDENTITY, packed(all));
  // A pack is replaced, never changed: a search that knows it knows it for good.
  const { lastInsertRowid } = sql.run`INSERT INTO word_packs (data) VALUES (${data})`;
  for (const { message } of all) {
    sql.run`UPDATE letter_words SET pack = ${lastInsertRowid} WHERE message = ${message}`;
  }
}

/** What is in the newest pack as long as there is room in it. */
function lastPack(index: IndexDatabase): LetterWords[] {
  const rows = index.sql.all`
    SELECT message, pack FROM letter_words WHERE pack = (SELECT MAX(id) FROM word_packs)`;
  const [row] = rows;
  if (!row || rows.length >= FULL_PACK) return [];
  const messages = new Set(rows.map(({ message }) => message));
  return readPack(index, row.pack as number).filter(({ message }) => messages.has(message));
}

/** The filters of a pack. */
export function readPack(index: IndexDatabase, pack: number): LetterWords[] {
  const bytes = openPack(index, pack);
  return bytes ? unpacked(bytes) : [];
}

/** A damaged one gives nothing, and its letters are read anew. */
function openPack(index: IndexDatabase, pack: number): Buffer | undefined {
  const sealed = index.sql.get`SELECT data FROM word_packs WHERE id = ${pack}`?.data as Uint8Array;
  try {
    return openBytes(index.keys.metadata, IDENTITY, sealed);
  } catch {
    forgetPack(index, pack);
    return undefined;
  } finally {
    release(sealed);
  }
}

function forgetPack({ sql }: IndexDatabase, pack: number): void {
  try {
    sql.run`UPDATE letter_words SET pack = NULL WHERE pack = ${pack}`;
  } catch {
    // Without room on the disk they wait for the next search.
  }
}

/** Tells which letters may have all the pieces that a search looks for. It opens each pack only once for a search. */
export function createWordSearch(index: IndexDatabase) {
  let searched = '';
  /** The letters of each pack that can't have them. */
  const ruledOut = new Map<number, number[]>();

  function othersIn(pack: number, pieces: readonly number[]): number[] {
    const bytes = openPack(index, pack);
    if (!bytes) return [];
    const others = unpacked(bytes).filter(({ filter }) => !mayHave(filter, pieces));
    release(bytes);
    return others.map(({ message }) => message);
  }

  return (pieces: readonly number[]) => {
    const search = pieces.join();
    if (search !== searched) ruledOut.clear();
    searched = search;
    /** `pack` is null while nothing is known of the letter. */
    return (message: number, pack: number | null): boolean => {
      if (pack === null) return true;
      const others = ruledOut.get(pack) ?? othersIn(pack, pieces);
      ruledOut.set(pack, others);
      return !others.includes(message);
    };
  };
}

/** Gives memory back at once. Left alone, a search would hold tens of megabytes of such bytes. */
function release(bytes: Uint8Array | undefined): void {
  (bytes?.buffer as ArrayBuffer | undefined)?.transfer(0);
}

function packed(letters: readonly LetterWords[]): Uint8Array {
  const parts = letters.flatMap(({ message, filter }) => {
    const head = Buffer.alloc(HEAD_BYTES);
    head.writeUInt32LE(message, 0);
    head.writeUInt32LE(filter.length, 4);
    return [head, filter];
  });
  return Buffer.concat(parts);
}

function unpacked(bytes: Buffer): LetterWords[] {
  const letters: LetterWords[] = [];
  for (let at = 0; at < bytes.length; ) {
    const start = at + HEAD_BYTES;
    const end = start + bytes.readUInt32LE(at + 4);
    letters.push({ message: bytes.readUInt32LE(at), filter: bytes.subarray(start, end) });
    at = end;
  }
  return letters;
}
