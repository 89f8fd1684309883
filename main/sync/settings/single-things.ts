import type { MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/json-document.ts';
import { type Baseline, planSyncSettings, settingsBaseline } from '../account-auto-sync.ts';
import type { SyncedSetting } from './setting-contract.ts';
import { type SyncSettings, settingsInCopy } from './synced-settings.ts';
import { type Choose, fieldsOf, type MergeTerms, recordOf, type Versions } from './three-way.ts';

/** What a mailbox is called and marked with is compared like a setting of it: somebody else may change its sign-in. */
export type Compared = SyncSettings & { mailboxes?: Record<string, MailboxLook> };
export type Section = keyof SyncSettings;
/** Entries of the settings, and fields of entries, by their names. */
type Things = Record<string, { value?: unknown }>;
/** Whether the server copy is the place of a thing. `last`: no longer, but what others had changed there still comes over. */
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
  base: Baseline = NOTHING,
  { isFirst = false, keepsUnchanged, takesCopy, travels, agreedElsewhere }: Terms,
): SettingsPlan {
  const [ours, theirs] = differences(own, copy, base, travels);
  const plan = planSyncSettings(ours, theirs, base, keepsUnchanged);
  const conflicts = new Set<string>();

  const chooseFor =
    (isHere: boolean): Choose =>
    ({ base: agreed, own: here, web: there }, name) => {
      if (name in plan.push) return here;
      if (name in plan.pull) return there;
      const stays = isHere ? here : there;
      if (!(name in ours || name in theirs)) return stays;
      const isChanged = plan.conflicts.includes(name);
      const isAgreed = (value: unknown) => agreed !== undefined && sameJson(value, agreed);
      if (isChanged && (isFirst || isAgreed(here))) return there;
      if (isChanged && isAgreed(there)) return here;
      if (isChanged) conflicts.add(name);
      return takesCopy && (isChanged || there !== undefined) ? there : stays;
    };

  function merge(isHere: boolean): Compared {
    const before = isHere ? own : copy;
    const terms = { choose: chooseFor(isHere), isFirst };
    const changed = SECTIONS.flatMap((entry) => {
      const [section, { empty }] = entry;
      if (!own[section] && !copy[section]) return [];
      try {
        const merged = mergeSection(entry, [agreedElsewhere, own, copy], terms);
        return sameJson(merged, before[section] ?? empty) ? [] : [[section, merged]];
      } catch {
        // Together they are more than can be kept: the user chooses one of them.
        conflicts.add(section);
        return takesCopy && isHere ? [[section, copy[section] ?? empty]] : [];
      }
    });
    return Object.fromEntries(changed);
  }
  const isAlike = Object.keys(ours).length + Object.keys(theirs).length === 0;
  if (isAlike) return { pull: {}, push: {}, conflicts: [] };
  const [pull, push] = [merge(true), merge(false)];
  return { pull, push, conflicts: [...conflicts] };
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
  const { things } = thingsOf(copy);
  const next: Baseline = { local: {}, remote: {} };
  const note = (name: string, local: string | undefined, remote: string | undefined) => {
    if (local !== undefined) next.local[name] = local;
    if (remote !== undefined) next.remote[name] = remote;
  };
  for (const name of Object.keys({ ...here, ...there, ...meant })) {
    const isKnown = name in formerHere || name in formerThere;
    if (here[name] === there[name]) note(name, here[name], there[name]);
    else if (meant[name] === there[name]) note(name, here[name], formerThere[name]);
    else if (isKnown || travels(name, things[name]?.value)) note(name, formerHere[name], formerThere[name]);
    // What the copy has from before the thing had another place is older than what is here.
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
  const [ours, theirs] = differences(own, copy, previous, travels);
  const { conflicts } = planSyncSettings(ours, theirs, previous);
  const settled = (things: Things) =>
    settingsBaseline(Object.fromEntries(conflicts.map((name) => [name, things[name] ?? {}])), {}).local;
  return {
    local: { ...previous.local, ...settled(ours) },
    remote: { ...previous.remote, ...settled(theirs) },
  };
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
  const now = settingsBaseline(own, copy);
  const isSame = (side: keyof Baseline, section: string) => now[side][section] === base[side][section];
  const here = Object.entries(own).filter(([section]) => isSame('local', section));
  const there = Object.entries(copy).filter(([section]) => isSame('remote', section));
  const shared = here.filter(([section]) => section in base.remote);
  return {
    local: hashesOf(Object.fromEntries([...there, ...here])),
    remote: hashesOf(Object.fromEntries([...shared, ...there])),
  };
}

type Hashes = Record<string, string>;

/** Most runs meet the same settings again, of which a person may have thousands. */
let latest: { settings: Compared; things: Things; hashes: Hashes } | undefined;
function thingsOf(settings: Compared): { things: Things; hashes: Hashes } {
  if (latest && sameJson(latest.settings, settings)) return latest;
  const things: Things = {};
  visitThings(settings, settings, (name, { own: value }) => {
    if (value !== undefined) things[name] = { value };
  });
  latest = { settings: structuredClone(settings), things, hashes: settingsBaseline(things, {}).local };
  return latest;
}

export const hashOf = (value: unknown) => settingsBaseline({ it: { value } }, {}).local.it;

/** A hash for every single thing. */
export const hashesOf = (settings: Compared): Hashes => thingsOf(settings).hashes;

/** The things that both sides have differently. One that was agreed on and is there no more has been deleted. */
function differences(
  own: Compared,
  copy: Compared,
  base: Baseline,
  travels: Travels,
): [ours: Things, theirs: Things] {
  const [ours, theirs]: [Things, Things] = [{}, {}];
  visitThings(own, copy, (name, { own: here, web: there }) => {
    const way = !sameJson(here, there) && travels(name, here ?? there);
    const isAsAgreed = here === undefined ? !(name in base.local) : hashOf(here) === base.local[name];
    if (!way || (way === 'last' && !isAsAgreed)) return;
    if (here !== undefined || name in base.local) ours[name] = here === undefined ? {} : { value: here };
    if (there !== undefined || name in base.remote)
      theirs[name] = there === undefined ? {} : { value: there };
  });
  return [ours, theirs];
}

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
  return merge({ base, own, web: copy }, { ...terms, name: section, preferred: undefined });
}
