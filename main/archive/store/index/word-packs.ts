import { mayHave, type WordFilter } from '../letters/word-filter.ts';
import { decryptBytes, encryptBytes } from '../sealed-record.ts';
import type { IndexDatabase } from './index-database.ts';

/** `message` is the row number of the message. */
export type LetterWords = { message: number; filter: WordFilter };

/** The number of filters encrypted together. Decrypting them one by one takes several times as long. */
const FULL_PACK = 24;
const IDENTITY = 'velmora-mail/archive/word-pack/v1';
/** Each filter is preceded by its message and its length. */
const HEAD_BYTES = 8;

/** Stores the filters of letters, in the caller's transaction. */
export function writeWords(index: IndexDatabase, letters: readonly LetterWords[]): void {
  if (letters.length === 0) return;
  const { sql } = index;
  const written = new Set(letters.map(({ message }) => message));
  const joined = letters.length < FULL_PACK ? lastPack(index) : [];
  const all = [...joined.filter(({ message }) => !written.has(message)), ...letters];
  const data = encryptBytes(index.keys.metadata, IDENTITY, packed(all));
  // A pack is replaced, never changed, so a search can cache what it has read from it.
  const { lastInsertRowid } = sql.run`INSERT INTO word_packs (data) VALUES (${data})`;
  for (const { message } of all) {
    sql.run`UPDATE letter_words SET pack = ${lastInsertRowid} WHERE message = ${message}`;
  }
}

/** Returns the filters of the newest pack's letters; none if the pack is full. */
function lastPack(index: IndexDatabase): LetterWords[] {
  const newest = index.sql.get`SELECT id FROM word_packs ORDER BY id DESC LIMIT 1`;
  if (!newest) return [];
  const rows = index.sql.all`SELECT message FROM letter_words WHERE pack = ${newest.id as number}`;
  if (rows.length === 0 || rows.length >= FULL_PACK) return [];
  const messages = new Set(rows.map(({ message }) => message));
  return readPack(index, newest.id as number).filter(({ message }) => messages.has(message));
}

export function readPack(index: IndexDatabase, pack: number): LetterWords[] {
  const bytes = openPack(index, pack);
  return bytes ? unpacked(bytes) : [];
}

/** Decrypts a pack. If it is damaged, searches open all of its letters. */
function openPack(index: IndexDatabase, pack: number): Buffer | undefined {
  const sealed = index.sql.get`SELECT data FROM word_packs WHERE id = ${pack}`?.data as Uint8Array;
  try {
    return decryptBytes(index.keys.metadata, IDENTITY, sealed);
  } catch {
    return undefined;
  } finally {
    release(sealed);
  }
}

/** Tells which letters may contain everything a query looks for. During one search, each pack is decrypted only once. */
export function createWordSearch(index: IndexDatabase) {
  let searched = '';
  /** For each pack, the letters that can't match. */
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
    /** `pack` is null if the letter has no filter yet. */
    return (message: number, pack: number | null): boolean => {
      if (pack === null) return true;
      const others = ruledOut.get(pack) ?? othersIn(pack, pieces);
      ruledOut.set(pack, others);
      return !others.includes(message);
    };
  };
}

/** Frees the memory at once. Until the next garbage collection, a search would hold tens of megabytes of such bytes. */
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
