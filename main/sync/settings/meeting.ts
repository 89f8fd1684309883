import type { JsonRecord } from '../../../shared/records.ts';
import {
  type Agreement,
  agreedOn,
  type Change,
  compare,
  type Differences,
  type Terms,
  withSettled,
} from './compare.ts';
import { type Address, isUnder, type Names, placeIn, UNREAD, type Values } from './form.ts';
import { valuesIn, withChanges } from './stored-settings.ts';
import { ALL } from './synced-settings.ts';
import { together } from './together.ts';
import { twinsIn, withTwins } from './twins.ts';

/** Settings as they are stored in one place, and the names that mailboxes have there. */
export type Side = { settings: JsonRecord; names: Names };

/** The values of both sides. */
export type Outcome = { own: Values; theirs: Values };

/** Compares a profile's settings with those of a service. `isMet` says which values travel between these two. */
export function meet(
  here: Side,
  there: Side,
  former: Agreement,
  isMet: (address: Address, value?: unknown) => boolean,
) {
  const met = ({ settings, names }: Side): Values =>
    new Map(
      [...valuesIn(settings, names)].filter(([address, value]) => value === UNREAD || isMet(address, value)),
    );
  const theirs = met(there);
  const twins = twinsIn(met(here), theirs, former);
  const settings = withTwins(here.settings, twins);
  const own = met({ ...here, settings });
  return {
    own,
    theirs,
    /** If a list would become too long, both sides keep theirs until the user has chosen one. */
    compare(agreed: Agreement, terms: Terms): Differences {
      const found = together(compare(own, theirs, agreed, terms), own, theirs, terms);
      const full = new Set<Address>();
      withChanges(settings, found.pull, here.names, full);
      withChanges(there.settings, found.push, there.names, full);
      if (full.size === 0) return found;
      const isFull = (address: Address) => [...full].some((list) => isUnder(list, address));
      const others = (changes: readonly Change[]) => changes.filter(([address]) => !isFull(address));
      const [pull, push] = [others(found.pull), others(found.push)];
      const { chosen } = terms;
      if (!chosen)
        return { pull, push, open: [...found.open.filter((address) => !isFull(address)), ...full] };
      const [from, to] = chosen === 'own' ? [own, theirs] : [theirs, own];
      const gone = [...to].flatMap(([address, value]) =>
        value !== UNREAD && isFull(address) && !from.has(address) ? [address] : [],
      );
      const replaced: Change[] = [...new Set(gone.map((address) => placeIn(ALL, address).entry))].map(
        (entry): Change => [entry, undefined],
      );
      const wanted = [...from].filter(([address, value]) => isFull(address) && value !== UNREAD);
      return chosen === 'own'
        ? { pull, push: [...push, ...replaced, ...wanted], open: found.open }
        : { pull: [...pull, ...replaced, ...wanted], push, open: found.open };
    },
    /** Returns the settings of a profile after the meeting. */
    after: (before: JsonRecord, names: Names, { pull }: Pick<Differences, 'pull'>): JsonRecord =>
      withChanges(withTwins(before, twins), pull, names),
    pushed: ({ push }: Pick<Differences, 'push'>): JsonRecord =>
      withChanges(there.settings, push, there.names),
    /** Returns the values of both sides once these settings are stored there. */
    outcome: (ours: JsonRecord, next: JsonRecord): Outcome => ({
      own: met({ ...here, settings: ours }),
      theirs: met({ ...there, settings: next }),
    }),
    /** `settled`: the user has decided there. What still has no room stays different. */
    agreed: (agreed: Agreement, { own, theirs }: Outcome, settled: readonly Address[] = []): Agreement =>
      withSettled(agreedOn(agreed, own, theirs, isMet), own, theirs, settled),
  };
}
export type Meeting = ReturnType<typeof meet>;
