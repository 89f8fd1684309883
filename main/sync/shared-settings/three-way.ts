import { sameJson } from '../../kit/json-document.ts';
import { SharedSettingsConflict, type Side } from './shared-settings-record.ts';

/** One value as both sides last agreed on it, as it is here and as the service has it. Absent is a value, too. */
export type Versions<Value> = {
  base: Value;
  own: Value;
  web: Value;
  unanswered: readonly Written<Value>[];
};
/** A write whose answer was lost: what we had then, and what we wrote. */
export type Written<Value> = { own: Value; written: Value };
export type Choose = <Value>(versions: Versions<Value>) => Value;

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

/** The service's order of keys counts, then ours. An entry that comes out absent is gone. */
export function mergeMap<Entry>(
  versions: Versions<ReadonlyMap<string, Entry>>,
  mergeEntry: (entry: Versions<Entry | undefined>, key: string) => Entry | undefined,
): Map<string, Entry> {
  const { base, own, web } = versions;
  const merged = new Map<string, Entry>();
  for (const key of new Set([...web.keys(), ...own.keys(), ...base.keys()])) {
    const entry = mergeEntry(
      eachVersion(versions, (entries) => entries.get(key)),
      key,
    );
    if (entry !== undefined) merged.set(key, entry);
  }
  return merged;
}

export function mergeRecord<Entry>(
  versions: Versions<Record<string, Entry>>,
  mergeEntry: (entry: Versions<Entry | undefined>) => Entry | undefined,
): Record<string, Entry> {
  const maps = eachVersion(versions, (record) => new Map(Object.entries(record)));
  return Object.fromEntries(mergeMap(maps, mergeEntry));
}

export function mergeList<Entry>(
  versions: Versions<readonly Entry[]>,
  idOf: (entry: Entry) => string,
  mergeEntry: (entry: Versions<Entry | undefined>) => Entry | undefined,
): Entry[] {
  const maps = eachVersion(versions, (list) => new Map(list.map((entry) => [idOf(entry), entry])));
  return [...mergeMap(maps, mergeEntry).values()];
}

/** Field by field, so that two sides can change one entry in different places. */
export function mergeFields<Entry extends object>(
  versions: Versions<Entry | undefined>,
  choose: Choose,
): Entry | undefined {
  if (!versions.own || !versions.web) return choose(versions);
  const fields = eachVersion(versions, (entry) => new Map(Object.entries(entry ?? {})));
  return Object.fromEntries(mergeMap(fields, choose)) as Entry;
}

/** Who is in a list. Adding one and removing another never contradict each other. */
export function mergeMembers(versions: Versions<readonly string[]>): string[] {
  const { own, web } = versions;
  return [...new Set([...web, ...own])].filter((id) => {
    const isIn = eachVersion(versions, (list) => list.includes(id));
    return isIn.own === isIn.web ? isIn.own : !agreedValue(isIn);
  });
}
