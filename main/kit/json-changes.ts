import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { sameJson } from './json-document.ts';

type Entry = readonly [key: string, entry: unknown];

/**
 * Applies the difference between two readings to the stored JSON. Entries that a reading leaves out stay unchanged:
 * those of other mailboxes, and those that only another version can read.
 */
export function withChanges(stored: unknown, before: unknown, after: unknown): unknown {
  if (sameJson(before, after)) return stored;
  const [entries, former, wanted] = [entriesOf(stored), entriesOf(before), entriesOf(after)];
  const isList = Array.isArray(after);
  const hasEntries = entries && wanted && isList === Array.isArray(stored);
  // List items without a key can't be matched, so such a list is replaced as a whole.
  if (!hasEntries || (isList && ![...(former ?? []), ...wanted].every(([key]) => key))) return after;
  const [known, next] = [new Map(former), new Map(wanted)];
  const kept = entries.flatMap(([key, entry]): Entry[] => {
    if (!known.has(key)) return [[key, entry]];
    return next.has(key) ? [[key, withChanges(entry, known.get(key), next.get(key))]] : [];
  });
  const present = new Set(entries.map(([key]) => key));
  const all = [...kept, ...wanted.filter(([key]) => !present.has(key))];
  return isList ? all.map(([, entry]) => entry) : Object.fromEntries(all);
}

/** Puts the entries of a stored list into the wanted order. All other entries keep their places. */
export function inOrderOf(stored: unknown, wanted: unknown): unknown {
  if (!Array.isArray(stored) || !Array.isArray(wanted)) return stored;
  const entries = new Map(entriesOf(stored));
  const keys = wanted.map(keyOf).filter((key) => entries.has(key));
  const next = keys.values();
  return stored.map((entry) => (keys.includes(keyOf(entry)) ? entries.get(next.next().value ?? '') : entry));
}

/** Returns whether the reading leaves out what is stored at this path. Empty values count as missing. */
export function isLeftOut(stored: unknown, reading: unknown, [step, ...rest]: readonly string[]): boolean {
  const [entries, read] = [entriesOf(stored), entriesOf(reading)];
  if (stored === undefined || stored === '' || entries?.length === 0) return false;
  if (reading === undefined || reading === '') return true;
  if (step === undefined) return false;
  if (!entries || !read || Array.isArray(stored) !== Array.isArray(reading)) return true;
  const [next, known] = [entries, read].map((all) => all.find(([key]) => key === step)?.[1]);
  return isLeftOut(next, known, rest);
}

/** The number of stored entries that the reading left out. */
export const entriesBeside = (
  stored: JsonRecord,
  read: object,
  counts: (entry: unknown) => boolean = () => true,
): Record<string, number> =>
  Object.fromEntries(
    Object.entries(read).flatMap(([name, part]) => {
      const all = stored[name];
      return Array.isArray(all) && Array.isArray(part)
        ? [[name, all.filter(counts).length - part.length]]
        : [];
    }),
  );

/** The members of an object, or the entries of a list with their keys. The key is empty if an entry has none. */
function entriesOf(value: unknown): Entry[] | undefined {
  if (Array.isArray(value)) return value.map((entry) => [keyOf(entry), entry]);
  return isRecord(value) ? Object.entries(value).filter(([, member]) => member !== undefined) : undefined;
}

function keyOf(entry: unknown): string {
  if (typeof entry === 'string') return entry.trim().toLowerCase();
  const { id, accountId } = isRecord(entry) ? entry : {};
  return String(id ?? accountId ?? '');
}
