import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import { type Agreement, agreedOn } from './agreement.ts';
import { type Both, compare, type Differences, type Terms } from './compare.ts';
import { withConsequences, withDisplaced, withHeads, withoutFull, withoutUsed } from './consequences.ts';
import { renamed, valuesIn, withChanges } from './stored-settings.ts';
import { ALL_SETTINGS } from './synced-settings.ts';
import { twinsIn } from './twins.ts';
import { type Address, type Change, UNREAD, type Values } from './values.ts';

/** The settings of one side. */
type Side = {
  /** In the form of the services. */
  settings: JsonRecord;
  all: Values;
  /** The values that travel between these two. */
  travelling: Values;
};

/** Compares a profile's settings with those of a service. `travels` says which values travel between these two. */
export function meet(
  here: JsonRecord,
  there: JsonRecord,
  former: Agreement,
  travels: (address: Address, value?: unknown) => boolean,
) {
  const travellingIn = (all: Values): Values =>
    new Map([...all].filter(([address, value]) => value === UNREAD || travels(address, value)));
  const sideOf = (settings: JsonRecord): Side => {
    const all = valuesIn(settings);
    return { settings, all, travelling: travellingIn(all) };
  };
  const stored = sideOf(here);
  const theirs = sideOf(there);
  const twins = twinsIn(stored.travelling, theirs.travelling, former);
  const ours = twins.size > 0 ? sideOf(renamed(here, twins)) : stored;
  /** The stored value can tell that it doesn't travel here, such as a rule of a mailbox that the service looks after. */
  const travelsAt = (address: Address) =>
    travels(address, stored.all.get(address) ?? theirs.all.get(address));

  return {
    /** This computer's side as the profile has it. */
    stored,
    /** The same side, in which entries that are equal to theirs have taken the ids of theirs. */
    ours,
    theirs,
    /** If a list would become too long, both sides keep theirs until the user has chosen one. */
    compare(agreed: Agreement, terms: Terms): Differences {
      const both = { own: ours.travelling, theirs: theirs.travelling };
      const changes = compare(both.own, both.theirs, agreed, terms);
      const wanted = terms.isFirst ? withDisplaced(changes, both.own) : changes;
      const full = new Set<Address>();
      const after = withChanges(ours.settings, wanted.pull, full);
      withChanges(there, wanted.push, full);
      const found = withConsequences(wanted, theirs.travelling, (name) =>
        travellingIn(valuesIn({ [name]: after[name] })),
      );
      const fitting = full.size === 0 ? found : withoutFull(found, [...full], both, terms.chosen);
      return {
        ...fitting,
        pull: fitting.pull.flatMap((change) => withoutUsed(change, ours.all, ours.travelling)),
      };
    },
    /** Returns settings of this computer after the meeting. */
    after: (settings: JsonRecord, pull: readonly Change[]): JsonRecord =>
      withChanges(renamed(settings, twins), pull),
    /** Returns the service's settings after the meeting. `own`: those of this computer then. */
    pushed(push: readonly Change[], own: JsonRecord): JsonRecord {
      if (push.length === 0) return there;
      const next = withChanges(there, withHeads(push, ours.all, theirs.all));
      for (const { name, complete } of ALL_SETTINGS) {
        const section = next[name];
        if (!complete || !isRecord(section) || section === there[name]) continue;
        next[name] = complete(section, own[name], travels(name));
      }
      return next;
    },
    /** Returns the values of both sides once they have stored these settings. */
    outcome: (settings: JsonRecord, next: JsonRecord): Both => ({
      own: sameJson(settings, here) ? stored.travelling : travellingIn(valuesIn(settings)),
      theirs: next === there ? theirs.travelling : travellingIn(valuesIn(next)),
    }),
    /** `settled`: the user has decided there. What still has no room stays different. */
    newAgreement: (agreed: Agreement, { own, theirs }: Both, settled: readonly Address[] = []): Agreement =>
      agreedOn(agreed, own, theirs, travelsAt, settled),
  };
}
