import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { sameJson } from './json-document.ts';

type Entry = readonly [key: string, entry: unknown];

/**
 * The stored JSON with what has changed between two readings of it. What a reading leaves out stays as it stands: entries
 * of other mailboxes, and those that only another version of the program can read.
 */
export function withChanges(stored: unknown, before: unknown, after: unknown): unknown {
  if (sameJson(before, after)) return stored;
  const [entries, former, wanted] = [entriesOf(stored), entriesOf(before), entriesOf(after)];
  const isList = Array.isArray(after);
  const hasEntries = entries && wanted && isList === Array.isArray(stored);
  // Pieces of a text have no names: their order counts, and they change together.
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

/** What stands in stored settings at the end of a way. An empty text says no more than an absent member. */
export function standsAt(stored: unknown, way: readonly string[]): boolean {
  const found = way.reduce<unknown>(
    (part, step) => entriesOf(part)?.find(([key]) => key === step)?.[1],
    stored,
  );
  return found !== undefined && found !== '';
}

/** How many entries the stored lists have beside those that were read. */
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

/** The members of an object; the entries of a list with what tells them apart, or an empty name. */
function entriesOf(value: unknown): Entry[] | undefined {
  if (Array.isArray(value)) return value.map((entry) => [keyOf(entry), entry]);
  return isRecord(value) ? Object.entries(value).filter(([, member]) => member !== undefined) : undefined;
}

function keyOf(entry: unknown): string {
  if (typeof entry === 'string') return entry.trim().toLowerCase();
  const { id, accountId } = isRecord(entry) ? entry : {};
  return String(id ?? accountId ?? '');
}
