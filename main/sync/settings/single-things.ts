import type { MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/json-document.ts';
import { type Baseline, hashJson } from '../account-auto-sync.ts';
import { mergeSections, type SyncedSetting } from './setting-contract.ts';
import { type SyncSettings, settingsInCopy } from './synced-settings.ts';
import {
  type Choose,
  fieldsOf,
  isWithin,
  type MergeTerms,
  recordOf,
  type Versions,
  type Way,
} from './three-way.ts';

/** How a way is written down, in the baselines of a profile and in the shared document. */
export const nameOf = (way: Way) => way.join('\n');
export const wayOf = (name: string): Way => name.split('\n');

/** What a mailbox is called and marked with is compared like a setting of it: somebody else may change its sign-in. */
export type Compared = SyncSettings & { mailboxes?: Record<string, MailboxLook> };
export type Section = keyof SyncSettings;
/**
 * Whether a thing travels in the server copy. `last`: it is about to move into the shared document. What others have changed in
 * the copy before that still comes over, and no change of ours goes there any more.
 */
type Travels = (way: Way, value: unknown) => boolean | 'last';

const SECTIONS = Object.entries({
  ...settingsInCopy,
  mailboxes: { empty: {}, merge: recordOf(fieldsOf<MailboxLook>()) },
}) as [keyof Compared, Pick<SyncedSetting<object>, 'empty' | 'merge'>][];
const NOTHING: Baseline = { local: {}, remote: {} };

export type SettingsPlan = {
  /** The sections that change here, and in the server copy. */
  pull: Compared;
  push: Compared;
  /** The things that both sides changed, and the lists that would become too long. */
  conflicts: Way[];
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
  beside?: Partial<Record<'own' | 'theirs', MergeTerms['beside']>>;
} & Pick<MergeTerms, 'isUnread'>;

/** Compares every single thing with what was last agreed on, so that no change takes another one along. */
export function planSettings(
  own: Compared,
  copy: Compared,
  base: Baseline | undefined,
  terms: Terms,
): SettingsPlan {
  const { isFirst = false, takesCopy, agreedElsewhere, isUnread, beside } = terms;
  const conflicts = new Map<string, Way>();
  let isAlike = true;

  const chooseFor =
    (side: 'own' | 'theirs'): Choose =>
    (versions, way, isFull) => {
      const { base: agreed, own: here, theirs: there } = versions;
      const stays = versions[side];
      const isAsked = isFull && terms.travels(way, here) === true;
      const change = isAsked ? 'both' : !isFull && changedBy(way, here, there, base, terms);
      if (!change) return stays;
      isAlike = false;
      if (!isFull) {
        const isAgreed = (value: unknown) => agreed !== undefined && sameJson(value, agreed);
        if (change === 'them' || (change === 'both' && (isFirst || isAgreed(here)))) return there;
        if (change === 'us' || (change === 'both' && isAgreed(there))) return here;
      }
      if (change === 'both') conflicts.set(nameOf(way), way);
      return takesCopy && (change === 'both' || there !== undefined) ? there : stays;
    };

  function merge(side: 'own' | 'theirs'): Compared {
    const before = side === 'own' ? own : copy;
    const present = SECTIONS.filter(([name]) => own[name] || copy[name]);
    const merged = mergeSections(present, { base: agreedElsewhere, own, theirs: copy }, {
      side,
      choose: chooseFor(side),
      isFirst,
      isUnread,
      beside: beside?.[side],
    } as Omit<MergeTerms, 'way'>);
    const changed = present.filter(([name, { empty }]) => !sameJson(merged[name], before[name] ?? empty));
    return Object.fromEntries(changed.map(([name]) => [name, merged[name]]));
  }
  const pull = merge('own');
  return isAlike
    ? { pull: {}, push: {}, conflicts: [] }
    : { pull, push: merge('theirs'), conflicts: [...conflicts.values()] };
}

/** Who has changed a thing that both sides have differently. Undefined where the server copy doesn't decide about it. */
function changedBy(
  way: Way,
  here: unknown,
  there: unknown,
  { local, remote } = NOTHING,
  { travels, keepsUnchanged, isUnread }: Pick<Terms, 'travels' | 'keepsUnchanged' | 'isUnread'>,
): 'us' | 'them' | 'both' | 'nobody' | undefined {
  if (sameJson(here, there) || (there === undefined && isUnread?.(way))) return undefined;
  const direction = travels(way, here ?? there);
  if (!direction) return undefined;
  const name = nameOf(way);
  // What was agreed on and is there no more has been deleted. That is a change, too.
  const hasChanged = (value: unknown, known: string | undefined) =>
    (value !== undefined || known !== undefined) && hashOf(value) !== known;
  const isOurs = hasChanged(here, local[name]);
  if (direction === 'last' && isOurs) return undefined;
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
  const things = thingsOf(copy);
  const next: Baseline = { local: {}, remote: {} };
  const note = (name: string, local: string | undefined, remote: string | undefined) => {
    if (local !== undefined) next.local[name] = local;
    if (remote !== undefined) next.remote[name] = remote;
  };
  for (const name of Object.keys({ ...here, ...there, ...meant })) {
    const isKnown = name in formerHere || name in formerThere;
    if (here[name] === there[name]) note(name, here[name], there[name]);
    else if (meant[name] === there[name]) note(name, here[name], formerThere[name]);
    else if (isKnown || travels(wayOf(name), things.get(name)?.value))
      note(name, formerHere[name], formerThere[name]);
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
  terms: Terms,
): Baseline {
  const next = { local: { ...previous.local }, remote: { ...previous.remote } };
  const { conflicts } = planSettings(own, copy, previous, terms);
  visitThings(own, copy, (way, { own: here, theirs: there }) => {
    const isAsked = !sameJson(here, there) && conflicts.some((conflict) => isWithin(way, conflict));
    if (!isAsked && changedBy(way, here, there, previous, terms) !== 'both') return;
    next.local[nameOf(way)] = hashOf(here);
    next.remote[nameOf(way)] = hashOf(there);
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
type Things = ReadonlyMap<string, { value: unknown; hash: string }>;

/** Most runs meet the same settings again, of which a person may have thousands. */
let latest: { things: Things; settings: Compared } | undefined;
function thingsOf(settings: Compared): Things {
  if (latest && sameJson(latest.settings, settings)) return latest.things;
  const things = new Map<string, { value: unknown; hash: string }>();
  visitThings(settings, settings, (way, { own: value }) => {
    if (value !== undefined) things.set(nameOf(way), { value, hash: hashOf(value) });
  });
  latest = { settings: structuredClone(settings), things };
  return things;
}

export const hashOf = (value: unknown) => hashJson({ value });

/** A hash for every single thing. */
export const hashesOf = (settings: Compared): Hashes =>
  Object.fromEntries([...thingsOf(settings)].map(([name, { hash }]) => [name, hash]));

function visitThings(
  own: Compared,
  copy: Compared,
  visit: (way: Way, versions: Versions<unknown>) => void,
): void {
  const present = SECTIONS.filter(([name]) => own[name] || copy[name]);
  const choose: Choose = ({ own: value }) => value;
  mergeSections(present, { base: {}, own, theirs: copy }, { side: 'own', choose, visit });
}
