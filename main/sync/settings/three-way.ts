import { sameJson } from '../../kit/json-document.ts';
import { SharedSettingsConflict, type Side } from './settings-conflict.ts';

/** One value as both sides last agreed on it, as it is here and as the service has it. Absent is a value, too. */
export type Versions<Value> = {
  base: Value;
  own: Value;
  web: Value;
  unanswered: readonly Written<Value>[];
};
/** A write whose answer was lost: what we had then, and what we wrote. */
export type Written<Value> = { own: Value; written: Value };
type Choose = <Value>(versions: Versions<Value>) => Value;

export type MergeTerms = {
  choose: Choose;
  /** Wins where both sides changed the same. */
  preferred: Side | undefined;
  mailboxes: ReadonlySet<string>;
  /** One side has never shared anything. Where only one of two versions can stand, the other is kept beside it. */
  isFirst?: boolean;
  /** The service has lost its newest data. What it has may be older than ours. */
  isSetBack?: boolean;
};
export type Merge<Value> = (versions: Versions<Value>, terms: MergeTerms) => Value;

/** Takes the side that changed a value. Where both did, the preferred one wins, or it is a conflict. */
export function createChoice(preferred?: Side): Choose {
  return (versions) => {
    const { own, web } = versions;
    const base = agreedValue(versions);
    if (sameJson(own, web) || sameJson(web, base)) return own;
    if (sameJson(own, base)) return web;
    if (!preferred) throw new SharedSettingsConflict(true);
    return preferred === 'windows' ? own : web;
  };
}

/** Where the service has what we wrote, that write has arrived, and only what changed here since then is new. */
function agreedValue<Value>({ base, web, unanswered }: Versions<Value>): Value {
  const arrived = unanswered.findLast(({ written }) => sameJson(web, written));
  return arrived ? arrived.own : base;
}

/** Both sides together may have more than can be kept. Then the user decides whose version it is to be. */
export function unlessTooMuch<Value>(
  { own, web }: Versions<Value>,
  { preferred, isFirst }: MergeTerms,
  merge: () => Value,
): Value {
  try {
    return merge();
  } catch {
    if (!preferred || isFirst) throw new SharedSettingsConflict(true);
    return preferred === 'windows' ? own : web;
  }
}

export function versionsOf<Value>(base: Value, own: Value, web: Value): Versions<Value> {
  return { base, own, web, unanswered: [] };
}

export function eachVersion<Value, Result>(
  { base, own, web, unanswered }: Versions<Value>,
  read: (value: Value) => Result,
): Versions<Result> {
  return {
    base: read(base),
    own: read(own),
    web: read(web),
    unanswered: unanswered.map((write) => ({ own: read(write.own), written: read(write.written) })),
  };
}

/** All of a value comes from one side. */
export function whole<Value>(versions: Versions<Value>, { choose }: MergeTerms): Value {
  return choose(versions);
}

/** Who is in a list. Adding one and removing another never contradict each other. */
export function members(versions: Versions<string[] | undefined>): string[] {
  const { own = [], web = [] } = versions;
  return [...new Set([...web, ...own])].filter((id) => {
    const isIn = eachVersion(versions, (list = []) => list.includes(id));
    return isIn.own === isIn.web ? isIn.own : !agreedValue(isIn);
  });
}

/** Entry by entry. The service's order counts, then ours. */
export function recordOf<Entry>(mergeEntry: Merge<Entry | undefined>) {
  return (
    versions: Versions<Record<string, Entry> | undefined>,
    terms: MergeTerms,
  ): Record<string, Entry> => {
    const maps = eachVersion(versions, (record = {}) => new Map(Object.entries(record)));
    return Object.fromEntries(mergeMaps(maps, (entry) => mergeEntry(entry, terms)));
  };
}

export function listOf<Entry>(mergeEntry: Merge<Entry | undefined>, idOf: (entry: Entry) => string) {
  return (versions: Versions<Entry[] | undefined>, terms: MergeTerms): Entry[] => {
    const maps = eachVersion(versions, (list = []) => new Map(list.map((entry) => [idOf(entry), entry])));
    return [...mergeMaps(maps, (entry) => mergeEntry(entry, terms)).values()];
  };
}

/** Field by field, so that two sides can change one entry in different places. */
export function fieldsOf<Entry extends object>(
  special: { [Field in keyof Entry]?: Merge<Entry[Field] | undefined> } = {},
): Merge<Entry | undefined> {
  return (versions, terms) => {
    if (!versions.own || !versions.web) return terms.choose(versions);
    const fields = eachVersion(versions, (entry) => new Map(Object.entries(entry ?? {})));
    const merges = special as Record<string, Merge<unknown>>;
    return Object.fromEntries(
      mergeMaps(fields, (field, name) => (merges[name] ?? whole)(field, terms)),
    ) as Entry;
  };
}

/**
 * For entries whose ids are never given twice. Both have one that they never agreed on: it came here another way, perhaps
 * long ago, and the service knows it better.
 */
export function unlessNew<Entry>(merge: Merge<Entry | undefined>): Merge<Entry | undefined> {
  return (versions, terms) => {
    const isNew = !versions.base && versions.own && versions.web && !terms.isFirst && !terms.isSetBack;
    return merge(versions, isNew ? { ...terms, choose: createChoice('browser') } : terms);
  };
}

/** An entry that comes out absent is gone. */
function mergeMaps<Entry>(
  versions: Versions<ReadonlyMap<string, Entry>>,
  mergeEntry: (entry: Versions<Entry | undefined>, key: string) => Entry | undefined,
): Map<string, Entry> {
  const { base, own, web } = versions;
  const merged = new Map<string, Entry>();
  for (const key of new Set([...web.keys(), ...own.keys(), ...base.keys()])) {
    const versionsOfEntry = eachVersion(versions, (entries) => entries.get(key));
    const entry = mergeEntry(versionsOfEntry, key);
    if (entry !== undefined) merged.set(key, entry);
  }
  return merged;
}
