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

/** Compares a profile's settings with those of a service. `isMet` says which values travel between these two. */
export function meet(
  here: JsonRecord,
  there: JsonRecord,
  former: Agreement,
  isMet: (address: Address, value?: unknown) => boolean,
) {
  const met = (all: Values): Values =>
    new Map([...all].filter(([address, value]) => value === UNREAD || isMet(address, value)));
  const stored: Both = { own: valuesIn(here), theirs: valuesIn(there) };
  const theirs = met(stored.theirs);
  const before = met(stored.own);
  /** The stored value can tell that it doesn't travel here, such as a rule of a mailbox that the service looks after. */
  const isMetAt = (address: Address) => isMet(address, stored.own.get(address) ?? stored.theirs.get(address));
  const twins = twinsIn(before, theirs, former);
  const ours = renamed(here, twins);
  const all = twins.size > 0 ? valuesIn(ours) : stored.own;
  const both: Both = { own: met(all), theirs };
  /** The settings in which a change can have consequences. Reading thousands of folder marks again takes time. */
  const namesIn = ({ accountGroups, savedSearches }: JsonRecord) =>
    met(valuesIn({ accountGroups, savedSearches }));

  return {
    ...both,
    /** All values, also those that don't travel between these two. */
    stored,
    /** Our values as they are stored still, before equal entries take the ids of theirs. */
    before,
    /** If a list would become too long, both sides keep theirs until the user has chosen one. */
    compare(agreed: Agreement, terms: Terms): Differences {
      const changes = compare(both.own, theirs, agreed, terms);
      const wanted = terms.isFirst ? withDisplaced(changes, both.own) : changes;
      const full = new Set<Address>();
      const after = namesIn(withChanges(ours, wanted.pull, full));
      withChanges(there, wanted.push, full);
      const found = withConsequences(wanted, { own: after, theirs });
      const fitting = full.size === 0 ? found : withoutFull(found, [...full], both, terms.chosen);
      const pull = fitting.pull.flatMap((change) => withoutUsed(change, all, both.own));
      const push = withChosen({ ...fitting, pull }, both);
      return { ...fitting, pull, push };
    },
    /** Returns settings of this computer after the meeting. */
    after: (settings: JsonRecord, pull: readonly Change[]): JsonRecord =>
      withChanges(renamed(settings, twins), pull),
    pushed: (push: readonly Change[]): JsonRecord => withChanges(there, push),
    /** Returns the values of both sides once they have stored these settings. */
    outcome: (settings: JsonRecord, next: JsonRecord): Both => ({
      own: sameJson(settings, here) ? before : met(valuesIn(settings)),
      theirs: next === there ? theirs : met(valuesIn(next)),
    }),
    /** `settled`: the user has decided there. What still has no room stays different. */
    agreed(agreed: Agreement, { own, theirs }: Both, settled: readonly Address[] = []): Agreement {
      const next = agreedOn(agreed, own, theirs, isMetAt);
      return settled.length === 0 ? next : withSettled(next, own, theirs, settled);
    },
  };
}

/** A group or signature that others have deleted stays for the mailboxes that don't travel. */
function withoutUsed([address, value]: Change, all: Values, met: Values): Change[] {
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
