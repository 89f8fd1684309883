import { setImmediate as otherWork } from 'node:timers/promises';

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

/**
 * The JSON text of a document of several megabytes in UTF-8, written entry by entry so that the window's calls go in
 * between. Nobody may change the document meanwhile.
 */
export async function jsonBytes(document: Record<string, unknown>): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let lastPause = performance.now();
  for (const piece of jsonPieces(document)) {
    pieces.push(Buffer.from(piece));
    if (performance.now() - lastPause < LONGEST_PAUSE_MS) continue;
    await otherWork();
    lastPause = performance.now();
  }
  return Buffer.concat(pieces);
}

function* jsonPieces(document: Record<string, unknown>): Generator<string> {
  let separator = '{';
  for (const [key, part] of Object.entries(document)) {
    const label = `${separator}${JSON.stringify(key)}:`;
    if (Array.isArray(part) && part.length > 0) {
      yield label;
      for (const [index, entry] of part.entries()) {
        yield `${index === 0 ? '[' : ','}${JSON.stringify(entry) ?? 'null'}`;
      }
      yield ']';
    } else {
      const text = JSON.stringify(part);
      if (text === undefined) continue;
      yield label + text;
    }
    separator = ',';
  }
  yield separator === '{' ? '{}' : '}';
}
