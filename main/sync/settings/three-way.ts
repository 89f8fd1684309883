import { sameJson } from '../../kit/json-document.ts';
import { SharedSettingsConflict, type Side } from './settings-conflict.ts';

/** One value as both sides last agreed on it, as it is here and as the service has it. Absent is a value, too. */
export type Versions<Value> = { base: Value; own: Value; theirs: Value };
/** Takes one of the versions of a thing. It is called by its way through the settings, a line for each step. */
export type Choose = <Value>(versions: Versions<Value>, name: string) => Value;

export type MergeTerms = {
  choose: Choose;
  name: string;
  /** Learns of every single thing that is compared. */
  visit?(name: string, versions: Versions<unknown>): void;
  /** Wins where both sides changed the same. */
  preferred: Side | undefined;
  /** One side has never shared anything. Where only one of two versions can stand, the other is kept beside it. */
  isFirst?: boolean;
};
export type Merge<Value> = (versions: Versions<Value>, terms: MergeTerms) => Value;

/** Takes the side that changed a value. Where both did, the preferred one wins, or it is a conflict. */
export function createChoice(preferred?: Side): Choose {
  return ({ base, own, theirs }) => {
    if (sameJson(own, theirs) || sameJson(theirs, base)) return own;
    if (sameJson(own, base)) return theirs;
    if (!preferred) throw new SharedSettingsConflict(true);
    return preferred === 'windows' ? own : theirs;
  };
}

/** Both sides together may have more than can be kept. Then the user decides whose version it is to be. */
export function unlessTooMuch<Value>(
  { own, theirs }: Versions<Value>,
  { preferred, isFirst }: MergeTerms,
  merge: () => Value,
): Value {
  try {
    return merge();
  } catch {
    if (!preferred || isFirst) throw new SharedSettingsConflict(true);
    return preferred === 'windows' ? own : theirs;
  }
}

export function eachVersion<Value, Result>(
  { base, own, theirs }: Versions<Value>,
  read: (value: Value) => Result,
): Versions<Result> {
  return { base: read(base), own: read(own), theirs: read(theirs) };
}

/** All of a value comes from one side. */
export function whole<Value>(versions: Versions<Value>, { choose, name }: MergeTerms): Value {
  return choose(versions, name);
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
      (merges[within.name.slice(terms.name.length + 1)] ?? whole)(field, within);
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
    const name = `${terms.name}\n${key}`;
    terms.visit?.(name, versionsOfEntry);
    const entry = mergeEntry(versionsOfEntry, { ...terms, name });
    if (entry !== undefined) merged.set(key, entry);
  }
  return merged;
}
