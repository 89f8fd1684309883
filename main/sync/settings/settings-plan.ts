import type { MailboxLook } from '../../accounts/mail-account.ts';
import { copyJson, sameJson } from '../../kit/json-document.ts';
import { type Baseline, hashJson } from '../account-auto-sync.ts';
import type { SyncedSetting } from './setting-contract.ts';
import { type Decide, mergeForBoth, mergeSections } from './setting-sections.ts';
import { type SyncSettings, settingsInCopy } from './synced-settings.ts';
import {
  type Choose,
  fieldsOf,
  isWithin,
  type MergeTerms,
  nameOf,
  ORDER,
  recordOf,
  type Versions,
  type Way,
  wayOf,
} from './three-way.ts';

/** Includes the name and mark of each mailbox, which are merged separately from its sign-in. */
export type Compared = SyncSettings & { mailboxes?: Record<string, MailboxLook> };
export type Section = keyof SyncSettings;
/** Returns whether the copy decides about a value. `last`: from now on the document does, so nothing is pushed. */
type Travels = (way: Way, value: unknown) => boolean | 'last';

const SECTIONS = Object.entries({
  ...settingsInCopy,
  mailboxes: { empty: {}, merge: recordOf(fieldsOf<MailboxLook>()) },
}) as [keyof Compared, Pick<SyncedSetting<object>, 'empty' | 'merge'>][];
const NOTHING: Baseline = { local: {}, remote: {} };

export type SettingsPlan = {
  /** The changed sections for this computer and for the server copy. */
  pull: Compared;
  push: Compared;
  /** Values that both sides changed, and lists that would become too long. */
  conflicts: Way[];
};

type Terms = {
  /** True at the first sync: where both differ, the version of the service wins. */
  isFirst?: boolean;
  /** True if values that the copy never had are pushed only after a change. */
  keepsUnchanged?: boolean;
  /** True if the user chooses the copy's version of every open difference. */
  takesCopy?: boolean;
  travels: Travels;
  /** The settings last agreed on in the shared document. */
  agreedElsewhere: SyncSettings;
} & Pick<MergeTerms, 'isUnread' | 'beside'>;

/** Compares every single value with the baselines, so that changes don't affect each other. */
export function planSettings(
  own: Compared,
  copy: Compared,
  base: Baseline | undefined,
  terms: Terms,
): SettingsPlan {
  const { isFirst = false, takesCopy, agreedElsewhere } = terms;
  const whenBoth = takesCopy ? 'theirs' : 'open';
  const decide: Decide = ({ base: agreed, own: here, theirs: there }, way, isFull) => {
    if (isFull) return terms.travels(way, here) === true ? whenBoth : 'stays';
    const isAgreed = (value: unknown) => agreed !== undefined && sameJson(value, agreed);
    switch (changedBy(way, here, there, base, terms)) {
      case 'us':
        return 'own';
      case 'them':
        return 'theirs';
      case 'both':
        if (isFirst || isAgreed(here)) return 'theirs';
        // Earlier versions didn't sync the order, so that only this computer knows a changed one.
        return isAgreed(there) || way.at(-1) === ORDER ? 'own' : whenBoth;
      case 'nobody':
        return takesCopy && there !== undefined ? 'theirs' : 'stays';
      default:
        return 'stays';
    }
  };
  const versions: Versions<Compared> = { base: agreedElsewhere, own, theirs: copy };
  const merged = mergeForBoth(SECTIONS, versions, terms, decide);
  const changes = (before: Compared, after: Compared): Compared => {
    const changed = SECTIONS.filter(([name, { empty }]) => !sameJson(after[name], before[name] ?? empty));
    return Object.fromEntries(changed.map(([name]) => [name, after[name]]));
  };
  return {
    pull: changes(own, merged.own),
    push: changes(copy, merged.theirs),
    conflicts: merged.open.map(({ way }) => way),
  };
}

/** Returns which side changed a value, or undefined if the server copy doesn't contain it. */
function changedBy(
  way: Way,
  here: unknown,
  there: unknown,
  { local, remote } = NOTHING,
  { travels, keepsUnchanged }: Pick<Terms, 'travels' | 'keepsUnchanged'>,
): 'us' | 'them' | 'both' | 'nobody' | undefined {
  const direction = !sameJson(here, there) && travels(way, here ?? there);
  if (!direction) return undefined;
  const name = nameOf(way);
  // A missing value that was agreed on has been deleted, which is a change.
  const hasChanged = (value: unknown, known: string | undefined) =>
    (value !== undefined || known !== undefined) && hashOf(value) !== known;
  const isOurs = hasChanged(here, local[name]);
  if (direction === 'last' && isOurs) return undefined;
  const isNews = there === undefined && remote[name] === undefined && !keepsUnchanged;
  if (hasChanged(there, remote[name])) return isOurs ? 'both' : 'them';
  return isOurs || isNews ? 'us' : 'nobody';
}

/** Returns the new baselines. Settings in `planned` that aren't stored here yet stay changes of the other side. */
export function agreedValues(
  { local: formerHere, remote: formerThere }: Baseline = NOTHING,
  { own, planned, copy }: { own: Compared; planned: Compared; copy: Compared },
  travels: Travels,
): Baseline {
  const [here, meant, there] = [hashesOf(own), hashesOf(planned), hashesOf(copy)];
  const { values } = valuesOf(copy);
  const next: Baseline = { local: {}, remote: {} };
  const note = (name: string, local: string | undefined, remote: string | undefined) => {
    if (local !== undefined) next.local[name] = local;
    if (remote !== undefined) next.remote[name] = remote;
  };
  for (const name of Object.keys({ ...here, ...there, ...meant })) {
    const isKnown = name in formerHere || name in formerThere;
    if (here[name] === there[name]) note(name, here[name], there[name]);
    else if (meant[name] === there[name]) note(name, here[name], formerThere[name]);
    else if (isKnown || travels(wayOf(name), values.get(name)))
      note(name, formerHere[name], formerThere[name]);
    // The copy has an old value. The empty hash marks ours as changed, in case it returns to the copy.
    else if (here[name] !== undefined) note(name, '', there[name]);
  }
  return next;
}

/** Returns the baselines after the user has reviewed the differences, which then count as settled. */
export function reviewedValues(
  previous: Baseline = NOTHING,
  own: Compared,
  copy: Compared,
  terms: Terms,
): Baseline {
  const next = { local: { ...previous.local }, remote: { ...previous.remote } };
  const { conflicts } = planSettings(own, copy, previous, terms);
  visitValues(own, copy, (way, { own: here, theirs: there }) => {
    if (sameJson(here, there) || !conflicts.some((conflict) => isWithin(way, conflict))) return;
    next.local[nameOf(way)] = hashOf(here);
    next.remote[nameOf(way)] = hashOf(there);
  });
  return next;
}

/** Converts the baselines of earlier versions, which had one hash for each section, if this is unchanged. */
export function inSingleValues(
  base: Baseline | undefined,
  own: SyncSettings,
  copy: SyncSettings = {},
): Baseline | undefined {
  if (!base || !Object.keys({ ...base.local, ...base.remote }).some((name) => name in settingsInCopy)) {
    return base;
  }
  const unchanged = (settings: SyncSettings, known: Hashes) =>
    Object.entries(settings).filter(([section, value]) => hashJson(value) === known[section]);
  const here = unchanged(own, base.local);
  const there = unchanged(copy, base.remote);
  const shared = here.filter(([section]) => section in base.remote);
  return {
    local: hashesOf(Object.fromEntries([...there, ...here])),
    remote: hashesOf(Object.fromEntries([...shared, ...there])),
  };
}

type Hashes = Record<string, string>;
type Values = { values: ReadonlyMap<string, unknown>; hashes: Hashes };

/** Caches the last result, because most runs compare the same settings, which can be thousands. */
let latest: (Values & { settings: Compared }) | undefined;
function valuesOf(settings: Compared): Values {
  if (latest && sameJson(latest.settings, settings)) return latest;
  const values = new Map<string, unknown>();
  visitValues(settings, settings, (way, { own: value }) => {
    if (value !== undefined) values.set(nameOf(way), value);
  });
  const hashes = Object.fromEntries([...values].map(([name, value]) => [name, hashOf(value)]));
  latest = { settings: copyJson(settings), values, hashes };
  return latest;
}

export const hashOf = (value: unknown) => hashJson({ value });

/** Returns the hash of each single value by its path. */
export const hashesOf = (settings: Compared): Hashes => valuesOf(settings).hashes;

function visitValues(
  own: Compared,
  copy: Compared,
  visit: (way: Way, versions: Versions<unknown>) => void,
): void {
  const choose: Choose = ({ own: value }) => value;
  mergeSections<Compared>(SECTIONS, { base: {}, own, theirs: copy }, { side: 'own', choose, visit });
}
