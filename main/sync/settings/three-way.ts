import { withChanges } from '../../kit/json-changes.ts';
import { sameJson } from '../../kit/json-document.ts';

/** One value as both sides last agreed on it, as it is here and as the service has it. Absent is a value, too. */
export type Versions<Value> = { base: Value; own: Value; theirs: Value };
/** Where a thing stands in the settings: the section, the entry in it, the field of that. */
export type Way = readonly string[];
/** Takes one of the versions of a thing. `isFull`: a list would become too long, so it can only come from one side. */
export type Choose = <Value>(versions: Versions<Value>, way: Way, isFull?: boolean) => Value;

export type MergeTerms = {
  /** Whom the result is for. Both sides get the same, but for what is undecided or settled apart. */
  side: keyof Versions<unknown>;
  choose: Choose;
  way: Way;
  /** Learns of every single thing that is compared. */
  visit?(way: Way, versions: Versions<unknown>): void;
  /** One side has never shared anything. Where only one of two versions can stand, the other is kept beside it. */
  isFirst?: boolean;
  /** How many entries of others stand in the list of a section, where the result goes. */
  beside?: Readonly<Record<string, number>>;
  /** Whether the service has something there that this program can't read. It is left as it is. */
  isUnread?(way: Way): boolean;
};
export type Merge<Value> = (versions: Versions<Value>, terms: MergeTerms) => Value;

/** Both sides together may have more than can be kept. Nothing of it is dropped: all of the value comes from one side. */
export function within<Value>(
  merge: Merge<Value>,
  fits: (merged: Value, beside: number) => boolean,
): Merge<Value> {
  return (versions, terms) => {
    const merged = merge(versions, terms);
    const before = versions[terms.side];
    const isAsBefore = sameJson(withChanges(before, before, merged), before);
    const beside = terms.beside?.[terms.way.join()] ?? 0;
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

/** All of a value comes from one side. */
export function whole<Value>(versions: Versions<Value>, { choose, way }: MergeTerms): Value {
  return choose(versions, way);
}

/** Who is in a list. Adding one and removing another never contradict each other. */
export function members(versions: Versions<string[] | undefined>, terms: MergeTerms): string[] {
  const maps = eachVersion(versions, (list = []) => new Map(list.map((id) => [id, true])));
  return [...mergeMaps(maps, terms, whole).keys()];
}

/** Entry by entry. The service's order counts, then ours. */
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

/** Field by field, so that two sides can change one entry in different places. A default is no choice of anybody's. */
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

/** An entry that comes out absent is gone. */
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
    const entry = mergeEntry(versionsOfEntry, { ...terms, way });
    if (entry !== undefined) merged.set(key, entry);
  }
  return merged;
}
