import type { MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/json-document.ts';
import { type Baseline, hashJson } from '../account-auto-sync.ts';
import type { SyncedSetting } from './setting-contract.ts';
import { type SyncSettings, settingsInCopy } from './synced-settings.ts';
import { type Choose, fieldsOf, type MergeTerms, recordOf, type Versions } from './three-way.ts';

/** What a mailbox is called and marked with is compared like a setting of it: somebody else may change its sign-in. */
export type Compared = SyncSettings & { mailboxes?: Record<string, MailboxLook> };
export type Section = keyof SyncSettings;
/**
 * Whether a thing travels in the server copy. `last`: it is about to move into the shared document. What others have changed in
 * the copy before that still comes over, and no change of ours goes there any more.
 */
type Travels = (name: string, value: unknown) => boolean | 'last';

const SECTIONS = Object.entries({
  ...settingsInCopy,
  mailboxes: { empty: {}, merge: recordOf(fieldsOf<MailboxLook>()) },
}) as [keyof Compared, Pick<SyncedSetting<object>, 'empty' | 'merge'>][];
const NOTHING: Baseline = { local: {}, remote: {} };

export type SettingsPlan = {
  /** The sections that change here, and in the server copy. */
  pull: Compared;
  push: Compared;
  /** The names of the things that both sides changed. */
  conflicts: string[];
};

type Terms = {
  /** The two have never met: where they differ, whoever joins takes the others' version. */
  isFirst?: boolean;
  /** What the server copy never had stays here until it changes. */
  keepsUnchanged?: boolean;
  /** The user takes the copy's version of whatever would stay different. */
  takesCopy?: boolean;
  travels: Travels;
  /** What all devices last agreed on in another place. */
  agreedElsewhere: SyncSettings;
};

/** Compares every single thing with what was last agreed on, so that no change takes another one along. */
export function planSettings(
  own: Compared,
  copy: Compared,
  base: Baseline | undefined,
  terms: Terms,
): SettingsPlan {
  const { isFirst = false, takesCopy, agreedElsewhere } = terms;
  const conflicts = new Set<string>();
  let isAlike = true;

  const chooseFor =
    (isHere: boolean): Choose =>
    ({ base: agreed, own: here, theirs: there }, name) => {
      const stays = isHere ? here : there;
      const change = changedBy(name, here, there, base, terms);
      if (!change) return stays;
      isAlike = false;
      const isAgreed = (value: unknown) => agreed !== undefined && sameJson(value, agreed);
      if (change === 'them' || (change === 'both' && (isFirst || isAgreed(here)))) return there;
      if (change === 'us' || (change === 'both' && isAgreed(there))) return here;
      if (change === 'both') conflicts.add(name);
      return takesCopy && (change === 'both' || there !== undefined) ? there : stays;
    };

  function merge(isHere: boolean): Compared {
    const before = isHere ? own : copy;
    const choice = { choose: chooseFor(isHere), isFirst };
    const changed = SECTIONS.flatMap((entry) => {
      const [section, { empty }] = entry;
      if (!own[section] && !copy[section]) return [];
      try {
        const merged = mergeSection(entry, [agreedElsewhere, own, copy], choice);
        return sameJson(merged, before[section] ?? empty) ? [] : [[section, merged]];
      } catch {
        // Together they are more than can be kept: the user chooses one of them.
        conflicts.add(section);
        return takesCopy && isHere ? [[section, copy[section] ?? empty]] : [];
      }
    });
    return Object.fromEntries(changed);
  }
  const pull = merge(true);
  return isAlike
    ? { pull: {}, push: {}, conflicts: [] }
    : { pull, push: merge(false), conflicts: [...conflicts] };
}

/** Who has changed a thing that both sides have differently. Undefined where the server copy doesn't decide about it. */
function changedBy(
  name: string,
  here: unknown,
  there: unknown,
  { local, remote } = NOTHING,
  { travels, keepsUnchanged }: Pick<Terms, 'travels' | 'keepsUnchanged'>,
): 'us' | 'them' | 'both' | 'nobody' | undefined {
  const way = !sameJson(here, there) && travels(name, here ?? there);
  if (!way) return undefined;
  // What was agreed on and is there no more has been deleted. That is a change, too.
  const hasChanged = (value: unknown, known: string | undefined) =>
    (value !== undefined || known !== undefined) && hashOf(value) !== known;
  const isOurs = hasChanged(here, local[name]);
  if (way === 'last' && isOurs) return undefined;
  const isNews = there === undefined && remote[name] === undefined && !keepsUnchanged;
  if (hasChanged(there, remote[name])) return isOurs ? 'both' : 'them';
  return isOurs || isNews ? 'us' : 'nobody';
}

/**
 * What both sides agree on from now on. `planned` is what this computer is to have: what it hasn't taken over yet stays a
 * change of the other side, and what stays different stays as it was.
 */
export function agreedThings(
  { local: formerHere, remote: formerThere }: Baseline = NOTHING,
  { own, planned, copy }: { own: Compared; planned: Compared; copy: Compared },
  travels: Travels,
): Baseline {
  const [here, meant, there] = [hashesOf(own), hashesOf(planned), hashesOf(copy)];
  const { values } = thingsOf(copy);
  const next: Baseline = { local: {}, remote: {} };
  const note = (name: string, local: string | undefined, remote: string | undefined) => {
    if (local !== undefined) next.local[name] = local;
    if (remote !== undefined) next.remote[name] = remote;
  };
  for (const name of Object.keys({ ...here, ...there, ...meant })) {
    const isKnown = name in formerHere || name in formerThere;
    if (here[name] === there[name]) note(name, here[name], there[name]);
    else if (meant[name] === there[name]) note(name, here[name], formerThere[name]);
    else if (isKnown || travels(name, values.get(name))) note(name, formerHere[name], formerThere[name]);
    // The copy has it from before it moved into the document. An empty hash makes what is here a change of ours, should it come back.
    else if (here[name] !== undefined) note(name, '', there[name]);
  }
  return next;
}

/** After the user has looked at what both sides changed, that counts as settled, whether it is alike now or not. */
export function reviewedThings(
  previous: Baseline = NOTHING,
  own: Compared,
  copy: Compared,
  travels: Travels,
): Baseline {
  const next = { local: { ...previous.local }, remote: { ...previous.remote } };
  visitThings(own, copy, (name, { own: here, theirs: there }) => {
    if (changedBy(name, here, there, previous, { travels }) !== 'both') return;
    next.local[name] = hashOf(here);
    next.remote[name] = hashOf(there);
  });
  return next;
}

/** An earlier version of the program agreed on whole sections. One that is as it was then tells what was in it. */
export function inSingleThings(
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
type Things = { values: Map<string, unknown>; hashes: Hashes };

/** Most runs meet the same settings again, of which a person may have thousands. */
let latest: (Things & { settings: Compared }) | undefined;
function thingsOf(settings: Compared): Things {
  if (latest && sameJson(latest.settings, settings)) return latest;
  const values = new Map<string, unknown>();
  visitThings(settings, settings, (name, { own: value }) => {
    if (value !== undefined) values.set(name, value);
  });
  const hashes = Object.fromEntries([...values].map(([name, value]) => [name, hashOf(value)]));
  latest = { settings: structuredClone(settings), values, hashes };
  return latest;
}

export const hashOf = (value: unknown) => hashJson({ value });

/** A hash for every single thing. */
export const hashesOf = (settings: Compared): Hashes => thingsOf(settings).hashes;

function visitThings(
  own: Compared,
  copy: Compared,
  visit: (name: string, versions: Versions<unknown>) => void,
): void {
  const terms = { choose: (({ own: value }) => value) as Choose, visit };
  for (const entry of SECTIONS) {
    if (own[entry[0]] || copy[entry[0]]) mergeSection(entry, [{}, own, copy], terms);
  }
}

function mergeSection(
  [section, { empty, merge }]: (typeof SECTIONS)[number],
  settings: [base: Compared, own: Compared, copy: Compared],
  terms: Pick<MergeTerms, 'choose' | 'isFirst' | 'visit'>,
): object {
  const [base, own, copy] = settings.map((version) => version[section] ?? empty) as [object, object, object];
  return merge({ base, own, theirs: copy }, { ...terms, name: section, preferred: undefined });
}
