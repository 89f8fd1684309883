import type { JsonRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { type Agreement, agreedOn, withSettled } from './agreement.ts';
import { compare, type Differences, type Terms } from './compare.ts';
import { withConsequences, withDisplaced } from './consequences.ts';
import { renamed, valuesIn, withChanges } from './stored-settings.ts';
import { ALL } from './synced-settings.ts';
import { twinsIn } from './twins.ts';
import {
  type Address,
  addressOf,
  type Change,
  entryAround,
  isUnder,
  stepsOf,
  UNREAD,
  type Values,
} from './values.ts';
import { mailboxOf } from './ways.ts';

/** The values of this computer and of a service. */
export type Both = { own: Values; theirs: Values };

/** The settings of one side. */
type Side = {
  /** In the form of the services. */
  settings: JsonRecord;
  all: Values;
  /** The values that travel between these two. */
  met: Values;
};

/** Compares a profile's settings with those of a service. `isMet` says which values travel between these two. */
export function meet(
  here: JsonRecord,
  there: JsonRecord,
  former: Agreement,
  isMet: (address: Address, value?: unknown) => boolean,
) {
  const met = (all: Values): Values =>
    new Map([...all].filter(([address, value]) => value === UNREAD || isMet(address, value)));
  const sideOf = (settings: JsonRecord): Side => {
    const all = valuesIn(settings);
    return { settings, all, met: met(all) };
  };
  const stored = sideOf(here);
  const theirs = sideOf(there);
  const twins = twinsIn(stored.met, theirs.met, former);
  const ours = twins.size > 0 ? sideOf(renamed(here, twins)) : stored;
  /** The stored value can tell that it doesn't travel here, such as a rule of a mailbox that the service looks after. */
  const isMetAt = (address: Address) => isMet(address, stored.all.get(address) ?? theirs.all.get(address));
  /** The settings in which a change can have consequences. Reading thousands of folder marks again takes time. */
  const namesIn = ({ accountGroups, savedSearches }: JsonRecord) =>
    met(valuesIn({ accountGroups, savedSearches }));

  return {
    /** This computer's side as the profile has it. */
    stored,
    /** The same side, in which entries that are equal to theirs have taken the ids of theirs. */
    ours,
    theirs,
    /** If a list would become too long, both sides keep theirs until the user has chosen one. */
    compare(agreed: Agreement, terms: Terms): Differences {
      const both = { own: ours.met, theirs: theirs.met };
      const changes = compare(both.own, both.theirs, agreed, terms);
      const wanted = terms.isFirst ? withDisplaced(changes, both.own) : changes;
      const full = new Set<Address>();
      const after = namesIn(withChanges(ours.settings, wanted.pull, full));
      withChanges(there, wanted.push, full);
      const found = withConsequences(wanted, { own: after, theirs: theirs.met });
      const fitting = full.size === 0 ? found : withoutFull(found, [...full], both, terms.chosen);
      const pull = fitting.pull.flatMap((change) => withoutUsed(change, ours));
      const push = withChosen({ ...fitting, pull }, both);
      return { ...fitting, pull, push };
    },
    /** Returns settings of this computer after the meeting. */
    after: (settings: JsonRecord, pull: readonly Change[]): JsonRecord =>
      withChanges(renamed(settings, twins), pull),
    pushed: (push: readonly Change[]): JsonRecord => withChanges(there, push),
    /** Returns the values of both sides once they have stored these settings. */
    outcome: (settings: JsonRecord, next: JsonRecord): Both => ({
      own: sameJson(settings, here) ? stored.met : met(valuesIn(settings)),
      theirs: next === there ? theirs.met : met(valuesIn(next)),
    }),
    /** `settled`: the user has decided there. What still has no room stays different. */
    agreed(agreed: Agreement, { own, theirs }: Both, settled: readonly Address[] = []): Agreement {
      const next = agreedOn(agreed, own, theirs, isMetAt);
      return settled.length === 0 ? next : withSettled(next, own, theirs, settled);
    },
  };
}

/** A group or signature that others have deleted stays for the mailboxes that don't travel. */
function withoutUsed([address, value]: Change, { all, met }: Side): Change[] {
  const [section, part, id] = stepsOf(address);
  if (value !== undefined) return [[address, value]];
  if (section === 'mailSignatures' && part === 'templates') {
    const isUsed = [...all].some(([choice, chosen]) => chosen === id && !met.has(choice));
    return isUsed ? [] : [[address, value]];
  }
  const parts = section === 'accountGroups' ? [...all.keys()].filter((one) => isUnder(address, one)) : [];
  if (parts.every((one) => met.has(one))) return [[address, value]];
  return parts.filter((one) => met.has(one) && mailboxOf(one)).map((one) => [one, undefined]);
}

/** A signature that others have deleted returns when it is chosen here for a mailbox or group that travels. */
function withChosen({ pull, push }: Differences, { own, theirs }: Both): Change[] {
  const chosen = push.flatMap(([address, id]) => {
    const [section = '', part, , field] = stepsOf(address);
    const isChoice = section === 'mailSignatures' && (part === 'groups' || field === 'templateId');
    return isChoice && typeof id === 'string' ? [addressOf([section, 'templates', id])] : [];
  });
  const staying = chosen.filter((signature) => !pull.some(([address]) => address === signature));
  const returning = [...own].filter(
    ([address]) => staying.some((signature) => isUnder(signature, address)) && !theirs.has(address),
  );
  return [...new Map([...push, ...returning])];
}

/** Leaves out the changes of full lists, or replaces the list of one side by that of the other if the user wants it. */
function withoutFull(
  { pull, push, open }: Differences,
  full: readonly Address[],
  { own, theirs }: Both,
  chosen: Terms['chosen'],
): Differences {
  const isFull = (address: Address) => full.some((list) => isUnder(list, address));
  const others = ([address]: Change) => !isFull(address);
  const found = { pull: pull.filter(others), push: push.filter(others) };
  if (!chosen) return { ...found, open: [...open.filter((address) => !isFull(address)), ...full] };
  const [wanted, given] = chosen === 'own' ? [own, theirs] : [theirs, own];
  const inFull = (side: Values) =>
    [...side].filter(([address, value]) => isFull(address) && value !== UNREAD);
  const gone = inFull(given).flatMap(([address]) => {
    if (wanted.has(address)) return [];
    const { entry, head } = entryAround(ALL, address) ?? { entry: address, head: address };
    return [wanted.has(head) ? address : entry];
  });
  const replaced = [...[...new Set(gone)].map((place): Change => [place, undefined]), ...inFull(wanted)];
  return chosen === 'own'
    ? { ...found, push: [...found.push, ...replaced], open }
    : { ...found, pull: [...found.pull, ...replaced], open };
}
