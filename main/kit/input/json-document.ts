import { setImmediate as otherWork } from 'node:timers/promises';
import { isRecord } from '../../../shared/records.ts';

const LONGEST_PAUSE_MS = 8;

/** A deep copy of JSON data. Strings are shared, which makes it ten times faster than `structuredClone`. */
export function copyJson<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(copyJson) as Value;
  // Unlike assignment, spreading also copies a member named "__proto__", which a mail folder may be called.
  const copy = { ...value };
  for (const key of Object.keys(copy) as (keyof Value)[]) copy[key] = copyJson(copy[key]);
  return copy;
}

/** Reuses list entries of the earlier document wherever they are equal. */
export function withoutCopies<Document extends object>(before: Document, after: Document): Document {
  const former = new Map<string, unknown>(Object.entries(before));
  const parts = Object.entries(after).map(([key, part]) => {
    const known = former.get(key);
    if (!Array.isArray(part) || !Array.isArray(known)) return [key, part];
    // Entries are usually added or removed at one end of a list.
    const shift = known.length - part.length;
    const entries = part.map(
      (entry, index) => [known[index], known[index + shift]].find((old) => sameJson(old, entry)) ?? entry,
    );
    return [key, entries];
  });
  return Object.fromEntries(parts) as Document;
}

/** Compares values as JSON, ignoring the order of members. An undefined member counts as missing. */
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

/** JSON text with sorted members, so that equal values have equal texts. */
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

/** Cached texts of list entries. They are valid because entries are never changed in place. */
export type KnownTexts = WeakMap<object, Buffer>;

/**
 * Serialises a document of several megabytes entry by entry, so that calls of the window run in between. The document
 * must not change meanwhile.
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
