import { withChanges } from '../../kit/json-changes.ts';
import { sameJson } from '../../kit/json-document.ts';

/** A value at the last agreement, on this computer and on the service. Undefined is a value, too. */
export type Versions<Value> = { base: Value; own: Value; theirs: Value };
/** The path of a value: section, entry, field. */
export type Way = readonly string[];
export const nameOf = (way: Way) => way.join('\n');
export const wayOf = (name: string): Way => name.split('\n');
/** Chooses one version. `isFull`: the merged list would be too long, so one side's list is taken. */
export type Choose = <Value>(versions: Versions<Value>, way: Way, isFull?: boolean) => Value;

export type MergeTerms = {
  /** The side that gets the result. Both get the same, except for open conflicts. */
  side: keyof Versions<unknown>;
  choose: Choose;
  way: Way;
  /** Called for every compared value. */
  visit?(way: Way, versions: Versions<unknown>): void;
  /** True at the first sync. A value that gives way is then kept elsewhere if possible. */
  isFirst?: boolean;
  /** By side and section, the number of further entries in the stored list. */
  beside?: Partial<Record<keyof Versions<unknown>, Record<string, number>>>;
  /** Returns whether the service has a value there that this version can't read. It is kept. */
  isUnread?: (way: Way) => boolean;
};
export type Merge<Value> = (versions: Versions<Value>, terms: MergeTerms) => Value;

/** Merges a list only if the result fits its limit. Otherwise one side's list is taken. */
export function within<Value>(
  merge: Merge<Value>,
  fits: (merged: Value, beside: number) => boolean,
): Merge<Value> {
  return (versions, terms) => {
    const merged = merge(versions, terms);
    const before = versions[terms.side];
    const isAsBefore = sameJson(withChanges(before, before, merged), before);
    const beside = terms.beside?.[terms.side]?.[nameOf(terms.way)] ?? 0;
    return isAsBefore || fits(merged, beside) ? merged : terms.choose(versions, terms.way, true);
  };
}

export const isWithin = (way: Way, around: Way) => around.every((step, index) => way[index] === step);

export function eachVersion<Value, Result>(
  { base, own, theirs }: Versions<Value>,
  read: (value: Value) => Result,
): Versions<Result> {
  return { base: read(base), own: read(own), theirs: read(theirs) };
}

export function whole<Value>(versions: Versions<Value>, { choose, way }: MergeTerms): Value {
  return choose(versions, way);
}

/** Merges a list of ids. Adding one and removing another never conflict. */
export function members(versions: Versions<string[] | undefined>, terms: MergeTerms): string[] {
  const maps = eachVersion(versions, (list = []) => new Map(list.map((id) => [id, true])));
  return [...mergeMaps(maps, terms, whole).keys()];
}

/** Merges a record entry by entry, in the service's order. */
export function recordOf<Entry>(mergeEntry: Merge<Entry | undefined>) {
  return (
    versions: Versions<Record<string, Entry> | undefined>,
    terms: MergeTerms,
  ): Record<string, Entry> => {
    const maps = eachVersion(versions, (record = {}) => new Map(Object.entries(record)));
    return Object.fromEntries(mergeMaps(maps, terms, mergeEntry));
  };
}

export function listOf<Entry>(mergeEntry: Merge<Entry | undefined>, idOf: (entry: Entry) => string) {
  return (versions: Versions<Entry[] | undefined>, terms: MergeTerms): Entry[] => {
    const maps = eachVersion(versions, (list = []) => new Map(list.map((entry) => [idOf(entry), entry])));
    return [...mergeMaps(maps, terms, mergeEntry).values()];
  };
}

/** The last step in the path of a list's order. */
export const ORDER = '';

/** Merges a list whose order counts. Only the entries that both sides have show who has changed the order. */
export function orderedListOf<Entry extends { id: string }>(mergeEntry: Merge<Entry | undefined>) {
  const mergeList = listOf(mergeEntry, ({ id }: Entry) => id);
  return (versions: Versions<Entry[] | undefined>, terms: MergeTerms): Entry[] => {
    const { own, theirs } = eachVersion(versions, (list = []) => list.map(({ id }) => id));
    const common = (ids: string[], others: string[]) =>
      ids.filter((id) => others.includes(id)).join('\n') || undefined;
    const orders = { base: undefined, own: common(own, theirs), theirs: common(theirs, own) };
    const way = [...terms.way, ORDER];
    terms.visit?.(way, orders);
    const isOurs = orders.own !== orders.theirs && terms.choose(orders, way) === orders.own;
    const order = isOurs ? joined(own, theirs) : joined(theirs, own);
    return mergeList(versions, terms).toSorted(
      (one, other) => order.indexOf(one.id) - order.indexOf(other.id),
    );
  };
}

/** Inserts what only the second list has, behind the entry that precedes it there. */
function joined(first: readonly string[], second: readonly string[]): string[] {
  const all = [...first];
  for (const [index, id] of second.entries()) {
    if (!all.includes(id)) all.splice(all.indexOf(second[index - 1] ?? '') + 1, 0, id);
  }
  return all;
}

/** Merges an entry field by field. Default values don't count as changes. */
export function fieldsOf<Entry extends object>(
  special: { [Field in keyof Entry]?: Merge<Entry[Field] | undefined> } = {},
  defaults: Partial<Entry> = {},
): Merge<Entry | undefined> {
  const merges = special as Record<string, Merge<unknown>>;
  return (versions, terms) => {
    if (!versions.own || !versions.theirs) return whole(versions, terms);
    const fields = eachVersion(versions, (entry) => {
      const chosen = Object.entries(entry ?? {}).filter(
        ([field, value]) => !sameJson(value, defaults[field as keyof Entry]),
      );
      return new Map(chosen);
    });
    const mergeField: Merge<unknown> = (field, within) =>
      (merges[within.way.at(-1) ?? ''] ?? whole)(field, within);
    return { ...defaults, ...Object.fromEntries(mergeMaps(fields, terms, mergeField)) } as Entry;
  };
}

/** Entries without a merged value are left out. */
function mergeMaps<Entry>(
  versions: Versions<ReadonlyMap<string, Entry>>,
  terms: MergeTerms,
  mergeEntry: Merge<Entry | undefined>,
): Map<string, Entry> {
  const { base, own, theirs } = versions;
  const merged = new Map<string, Entry>();
  for (const key of new Set([...theirs.keys(), ...own.keys(), ...base.keys()])) {
    const versionsOfEntry = eachVersion(versions, (entries) => entries.get(key));
    const way = [...terms.way, key];
    terms.visit?.(way, versionsOfEntry);
    const isUnread = versionsOfEntry.theirs === undefined && terms.isUnread?.(way);
    const entry = isUnread ? versionsOfEntry[terms.side] : mergeEntry(versionsOfEntry, { ...terms, way });
    if (entry !== undefined) merged.set(key, entry);
  }
  return merged;
}
