import { type Agreement, hashOf, isSame } from './agreement.ts';
import { isSameOrder, joined } from './joined-order.ts';
import { ALL } from './synced-settings.ts';
import {
  type Address,
  type Change,
  entryAround,
  isOrder,
  isUnder,
  keysIn,
  listOf,
  type OrderAddress,
  UNREAD,
  type Values,
} from './values.ts';

/** The values of this computer and of a service. */
export type Both = { own: Values; theirs: Values };

/** Changes for this computer and for the service, and the places where both have changed something. */
export type Differences = { pull: Change[]; push: Change[]; open: Address[] };

export type Terms = {
  /** True at the first meeting: where both have a value, theirs wins. */
  isFirst?: boolean;
  /** The last agreement of the other way (server copy or shared document). Who still has that value hasn't changed it. */
  elsewhere?: Agreement['local'];
  /** The side that the user has chosen for every value that both have changed. */
  chosen?: 'own' | 'theirs' | undefined;
};

type Sides = Both & { agreed: Agreement };

/** Compares two sides, value by value, with what they last agreed on. Who differs from that has changed the value. */
export function compare(own: Values, theirs: Values, agreed: Agreement, terms: Terms): Differences {
  const found: Differences = { pull: [], push: [], open: [] };
  const sides = { own, theirs, agreed };
  const all = new Set([...own.keys(), ...theirs.keys()]);
  const differing = [...all].filter((address) => !isSame(own.get(address), theirs.get(address)));
  const unread = [...own, ...theirs].flatMap(([address, value]) => (value === UNREAD ? [address] : []));
  const isUnread = (address: Address) => unread.some((at) => isUnder(at, address) || isUnder(address, at));

  const orders: Change[] = [];
  for (const { place, parts, isWhole } of unitsOf(differing, sides)) {
    if (parts.some(isUnread)) continue;
    if (isOrder(place)) {
      const order = mergedOrder(place, sides);
      if (order !== undefined) orders.push([place, order]);
      continue;
    }
    const winner = winnerOf(parts, sides, terms);
    const changesTo = (side: Values): Change[] =>
      isWhole && !parts.some((part) => side.has(part))
        ? [[place, undefined]]
        : parts.flatMap((part) => (isSame(own.get(part), theirs.get(part)) ? [] : [[part, side.get(part)]]));
    if (winner === 'theirs') found.pull.push(...changesTo(theirs));
    else if (winner === 'own') found.push.push(...changesTo(own));
    else if (winner === 'open') found.open.push(place);
  }
  // The order is set when all new entries are there.
  return { ...found, pull: [...found.pull, ...orders], push: [...found.push, ...orders] };
}

type Unit = { place: Address; parts: readonly Address[]; isWhole?: boolean };

/** Returns what is decided together: single values, and entries that only one side has. */
function unitsOf(differing: readonly Address[], { own, theirs, agreed }: Sides): Unit[] {
  const units: Unit[] = [];
  const entries = new Set<Address>();
  for (const address of differing) {
    const around = entryAround(ALL, address);
    if (around && own.has(around.head) !== theirs.has(around.head)) entries.add(around.entry);
    else units.push({ place: address, parts: [address] });
  }
  if (entries.size === 0) return units;
  // A field that was agreed on and that neither side has now counts too: who removed it has changed the entry.
  const all = new Set(
    [own, theirs]
      .flatMap((side) => [...side.keys()])
      .concat(Object.keys({ ...agreed.local, ...agreed.remote })),
  );
  const parts = Map.groupBy(all, (address) => entryAround(ALL, address)?.entry);
  return [
    ...units,
    ...[...entries].map((place) => ({ place, parts: parts.get(place) ?? [], isWhole: true })),
  ];
}

/** Returns whose version counts; `open` if the user must decide, and undefined if both sides keep theirs. */
function winnerOf(
  parts: readonly Address[],
  { own, theirs, agreed }: Sides,
  { elsewhere = {}, isFirst, chosen }: Terms,
): 'own' | 'theirs' | 'open' | undefined {
  const differsFrom = (side: Values, hashes: Agreement['local']) =>
    parts.some((part) => (hashOf(side.get(part)) ?? '') !== (hashes[part] ?? ''));
  let isChangedHere = differsFrom(own, agreed.local);
  let isChangedThere = differsFrom(theirs, agreed.remote);
  if (isChangedHere && isChangedThere && parts.some((part) => elsewhere[part] !== undefined)) {
    if (!differsFrom(own, elsewhere)) isChangedHere = false;
    else if (!differsFrom(theirs, elsewhere)) isChangedThere = false;
  }
  if (isChangedHere && isChangedThere) return isFirst ? 'theirs' : (chosen ?? 'open');
  if (isChangedThere) return 'theirs';
  return isChangedHere ? 'own' : undefined;
}

/** Returns the new order of a list, or undefined if both sides have the same. Theirs counts unless ours has moved an entry. */
function mergedOrder(address: OrderAddress, { own, theirs, agreed }: Sides): string | undefined {
  if (own.get(address) === theirs.get(address)) return undefined;
  const [here, there] = [keysIn(own.get(address)), keysIn(theirs.get(address))];
  // Earlier versions agreed on one order of all rules.
  const before = agreed.remote[address] ?? agreed.remote[`${listOf(address)}\n`];
  // Only entries that are in all three orders can show that ours has moved one.
  const then = keysIn(before).filter((key) => there.includes(key));
  return (isSameOrder(here, then) ? joined(there, here) : joined(here, there)).join(' ');
}
