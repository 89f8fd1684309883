import type { JsonRecord } from '../../../shared/records.ts';
import { inOrderOf, withChanges } from '../../kit/json-changes.ts';
import { sameJson } from '../../kit/json-document.ts';
import { type SyncedSetting, storedIn } from './setting-contract.ts';
import { eachVersion, type MergeTerms, nameOf, type Versions, type Way } from './three-way.ts';

type Sections<Setting> = readonly (readonly [name: string, setting: Setting])[];
type Merged = Pick<SyncedSetting<object>, 'empty' | 'merge'>;
/** `stays`: each side keeps its own value. `open`: the same, until the user has decided. */
type Decision = 'own' | 'theirs' | 'stays' | 'open';
export type Decide = (versions: Versions<unknown>, way: Way, isFull?: boolean) => Decision;

/** Merges settings section by section. */
export const mergeSections = <Settings extends object>(
  settings: Sections<Merged>,
  versions: Versions<Settings>,
  terms: Omit<MergeTerms, 'way'>,
) =>
  Object.fromEntries(
    settings.map(([name, { empty, merge }]) => {
      const sections = eachVersion(versions, (version) => (version as Record<string, object>)[name] ?? empty);
      const isAlike = !terms.visit && sameJson(sections.own, sections.theirs);
      return [name, isAlike ? sections.own : merge(sections, { ...terms, way: [name] })];
    }),
  ) as Settings;

/** Merges settings for both sides. Returns all values that the user must decide about. */
export function mergeForBoth<Settings extends object>(
  settings: Sections<Merged>,
  versions: Versions<Settings>,
  terms: Pick<MergeTerms, 'isFirst' | 'isUnread' | 'beside'>,
  decide: Decide,
) {
  const open = new Map<string, { way: Way; versions: Versions<unknown> }>();
  const resultFor = (side: 'own' | 'theirs') =>
    mergeSections(settings, versions, {
      ...terms,
      side,
      choose(given, way, isFull) {
        const decision = decide(given, way, isFull);
        if (decision === 'open') open.set(nameOf(way), { way, versions: given });
        return given[decision === 'own' || decision === 'theirs' ? decision : side];
      },
    });
  return { own: resultFor('own'), theirs: resultFor('theirs'), open: [...open.values()] };
}

/** Applies changes to the settings stored on the service. Everything else stays as other programs wrote it. */
export function changedSettings<Stored extends JsonRecord>(
  stored: Stored,
  settings: Sections<SyncedSetting<object>>,
  before: object,
  after: object,
): Stored {
  const next: JsonRecord = { ...stored };
  const [known, wanted] = [before, after] as Record<string, object | undefined>[];
  for (const [name, setting] of settings) {
    if (!wanted?.[name]) continue;
    const former = storedIn(stored, name, setting) as object;
    const changes = withChanges(former, known?.[name] ?? setting.empty, wanted[name]);
    const changed = inOrderOf(changes, wanted[name]) as object;
    if (!sameJson(changed, former)) next[name] = setting.complete?.(changed, former) ?? changed;
  }
  return next as Stored;
}
