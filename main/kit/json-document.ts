import { setImmediate as otherWork } from 'node:timers/promises';
import { isRecord } from '../../shared/records.ts';

const LONGEST_PAUSE_MS = 8;

/** A deep copy of JSON data. It shares the texts, which makes it ten times faster than `structuredClone`. */
export function copyJson<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(copyJson) as Value;
  // Spreading also copies a member that is named "__proto__", as a mail folder may be.
  const copy = { ...value };
  for (const key of Object.keys(copy) as (keyof Value)[]) copy[key] = copyJson(copy[key]);
  return copy;
}

/** The changed document with the entries of the earlier one in its lists, wherever they are the same. */
export function withoutCopies<Document extends object>(before: Document, after: Document): Document {
  const former = new Map<string, unknown>(Object.entries(before));
  const parts = Object.entries(after).map(([key, part]) => {
    const known = former.get(key);
    if (!Array.isArray(part) || !Array.isArray(known)) return [key, part];
    // Entries leave lists and come to them at either end.
    const shift = known.length - part.length;
    const entries = part.map(
      (entry, index) => [known[index], known[index + shift]].find((old) => sameJson(old, entry)) ?? entry,
    );
    return [key, entries];
  });
  return Object.fromEntries(parts) as Document;
}

/** Whether two values have the same JSON text but for the order of members: an undefined member is none. */
export function sameJson(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false;
  if (Array.isArray(one)) {
    return one.length === other.length && one.every((entry, index) => sameJson(entry, other[index]));
  }
  return (
    Object.keys(one).every((key) => sameJson(one[key], Object.hasOwn(other, key) ? other[key] : undefined)) &&
    Object.keys(other).every((key) => other[key] === undefined || Object.hasOwn(one, key))
  );
}

/** The JSON text with the members of every object in the order of their names: equal values have equal texts. */
export function stableJson(value: unknown): string {
  return JSON.stringify(value, (_name, part: unknown) =>
    isRecord(part)
      ? Object.fromEntries(
          Object.keys(part)
            .sort()
            .map((key) => [key, part[key]]),
        )
      : part,
  );
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

/** The texts of list entries that were written before. They hold for as long as nobody changes an entry. */
export type KnownTexts = WeakMap<object, Buffer>;

/**
 * The JSON text of a document of several megabytes in UTF-8, written entry by entry so that the window's calls go in
 * between. Nobody may change the document meanwhile.
 */
export async function jsonBytes(
  document: Record<string, unknown>,
  known: KnownTexts = new WeakMap(),
): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let lastPause = performance.now();
  for (const piece of jsonPieces(document, known)) {
    pieces.push(piece);
    if (performance.now() - lastPause < LONGEST_PAUSE_MS) continue;
    await otherWork();
    lastPause = performance.now();
  }
  return Buffer.concat(pieces);
}

function* jsonPieces(document: Record<string, unknown>, known: KnownTexts): Generator<Buffer> {
  let separator = '{';
  for (const [key, part] of Object.entries(document)) {
    const label = `${separator}${JSON.stringify(key)}:`;
    if (Array.isArray(part) && part.length > 0) {
      yield Buffer.from(label);
      yield* listPieces(part, known);
    } else {
      const text = JSON.stringify(part);
      if (text === undefined) continue;
      yield Buffer.from(label + text);
    }
    separator = ',';
  }
  yield Buffer.from(separator === '{' ? '{}' : '}');
}

const COMMA = Buffer.from(',');

function* listPieces(entries: readonly unknown[], known: KnownTexts): Generator<Buffer> {
  yield Buffer.from('[');
  for (const [index, entry] of entries.entries()) {
    if (index > 0) yield COMMA;
    yield entryBytes(entry, known);
  }
  yield Buffer.from(']');
}

function entryBytes(entry: unknown, known: KnownTexts): Buffer {
  if (!isObject(entry)) return Buffer.from(JSON.stringify(entry) ?? 'null');
  const bytes = known.get(entry) ?? Buffer.from(JSON.stringify(entry));
  known.set(entry, bytes);
  return bytes;
}
