import { hashJson } from '../server-copy/account-auto-sync.ts';
import { type Address, isUnder, placeIn, stepsOf, UNREAD, type Values } from './form.ts';
import { ALL } from './synced-settings.ts';

type Hashes = Record<Address, string>;
/** What this computer and a service last agreed on, value by value. Both halves differ where the user kept a difference. */
export type Agreement = { local: Hashes; remote: Hashes };
export const NOTHING: Agreement = { local: {}, remote: {} };
/** The new value at one address; undefined removes it. */
export type Change = readonly [address: Address, value: unknown];
export type Differences = { pull: Change[]; push: Change[]; open: Address[] };

export type Terms = {
  /** True at the first meeting: where both have a value, theirs wins. */
  isFirst?: boolean;
  /** True if values that the other side never had are pushed only after a change. */
  keepsUnchanged?: boolean;
  /** What was last agreed on by another way. If both sides have changed a value, the one that is still so gives way. */
  elsewhere?: Hashes;
  /** The side that the user has chosen for every value that both have changed. */
  chosen?: 'own' | 'theirs' | undefined;
};

const known = new WeakMap<object, string>();
export function hashOf(value: unknown): string | undefined {
  if (value === undefined || value === UNREAD) return undefined;
  if (typeof value !== 'object' || value === null) return hashJson({ value });
  const hash = known.get(value) ?? hashJson({ value });
  known.set(value, hash);
  return hash;
}

/** Compares two sides, value by value, with what they last agreed on. */
export function compare(own: Values, theirs: Values, agreed: Agreement, terms: Terms): Differences {
  const { elsewhere = {} } = terms;
  const found: Differences = { pull: [], push: [], open: [] };
  const orders: Change[] = [];
  const unread = [...own, ...theirs].flatMap(([address, value]) => (value === UNREAD ? [address] : []));
  const isUnread = (address: Address) => unread.some((at) => isUnder(at, address) || isUnder(address, at));

  function settleOrder(address: Address): void {
    const [here, there] = [own, theirs].map((side) => keysIn(side.get(address))) as [string[], string[]];
    const then = keysIn(agreed.remote[address]);
    const isKnown = here.some((key) => then.includes(key) && there.includes(key));
    const inAll = (keys: string[]) =>
      keys
        .filter((key) => here.includes(key) && there.includes(key) && (!isKnown || then.includes(key)))
        .join(' ');
    const isAlike = here.length === there.length && here.every((key) => there.includes(key));
    if (isAlike && inAll(here) === inAll(there)) return;
    const isOurs = isKnown ? inAll(here) !== inAll(then) : !terms.isFirst;
    const order = (isOurs ? joined(here, there) : joined(there, here)).join(' ');
    orders.push([address, order]);
  }

  function settle(entry: Address, parts: readonly Address[], isEntry = false): void {
    const differ = parts.filter((part) => hashOf(own.get(part)) !== hashOf(theirs.get(part)));
    if (differ.length === 0 || parts.some(isUnread)) return;
    let isOurs = parts.some((part) => (hashOf(own.get(part)) ?? '') !== (agreed.local[part] ?? ''));
    let isTheirs = parts.some((part) => (hashOf(theirs.get(part)) ?? '') !== (agreed.remote[part] ?? ''));
    if (isOurs && isTheirs && parts.some((part) => elsewhere[part] !== undefined)) {
      const isOld = (side: Values) => parts.every((part) => hashOf(side.get(part)) === elsewhere[part]);
      if (isOld(own)) isOurs = false;
      else if (isOld(theirs)) isTheirs = false;
    }
    const isNews = parts.every((part) => !theirs.has(part) && agreed.remote[part] === undefined);
    const isPulled = isTheirs && (!isOurs || terms.isFirst || terms.chosen === 'theirs');
    const isPushed = isOurs ? !isTheirs || terms.chosen === 'own' : isNews && !terms.keepsUnchanged;
    const changesTo = (side: Values): Change[] =>
      isEntry && !parts.some((part) => side.has(part))
        ? [[entry, undefined]]
        : differ.map((part) => [part, side.get(part)]);
    if (isPulled) found.pull.push(...changesTo(theirs));
    else if (isPushed) found.push.push(...changesTo(own));
    else if (isOurs && isTheirs) found.open.push(entry);
  }

  const all = new Set([
    ...theirs.keys(),
    ...own.keys(),
    ...Object.keys(agreed.local),
    ...Object.keys(agreed.remote),
  ]);
  const places = new Map([...all].map((address) => [address, placeIn(ALL, address)]));
  for (const [entry, parts] of Map.groupBy(all, (address) => places.get(address)?.entry ?? address)) {
    const { head = '' } = places.get(parts[0] ?? '') ?? {};
    // An entry that one side lacks is compared as a whole.
    if (all.has(head) && own.has(head) !== theirs.has(head)) settle(entry, parts, true);
    else for (const part of parts) isOrder(part) ? settleOrder(part) : settle(part, [part]);
  }
  // The order is set when all new entries are there.
  return { ...found, pull: [...found.pull, ...orders], push: [...found.push, ...orders] };
}

const isOrder = (address: Address) => address.endsWith('\n');
const keysIn = (order: unknown) => (typeof order === 'string' && order ? order.split(' ') : []);

/** Inserts what only the second list has, behind the entry that precedes it there. */
function joined(first: readonly string[], second: readonly string[]): string[] {
  const all = [...first];
  for (const [index, key] of second.entries()) {
    if (!all.includes(key)) all.splice(all.indexOf(second[index - 1] ?? '') + 1, 0, key);
  }
  return all;
}

/** The agreement of two sides that have these values. */
export function alike(values: Values): Agreement {
  const hashes = Object.fromEntries(
    [...values].flatMap(([address, value]) => {
      const hash = isOrder(address) ? String(value) : hashOf(value);
      return hash === undefined ? [] : [[address, hash]];
    }),
  );
  return { local: hashes, remote: hashes };
}

/** Returns what both sides agree on now. Where they still differ, and outside of `isMet`, the former agreement stays. */
export function agreedOn(
  former: Agreement,
  own: Values,
  theirs: Values,
  isMet: (address: Address) => boolean,
): Agreement {
  const next: Agreement = { local: { ...former.local }, remote: { ...former.remote } };
  for (const address of new Set([
    ...own.keys(),
    ...theirs.keys(),
    ...Object.keys(former.local),
    ...Object.keys(former.remote),
  ])) {
    const [here, there] = isOrder(address)
      ? sharedOrder(own.get(address), theirs.get(address))
      : [hashOf(own.get(address)), hashOf(theirs.get(address))];
    if (here !== there) continue;
    if (here === undefined) {
      if (!isMet(address)) continue;
      delete next.local[address];
      delete next.remote[address];
    } else
      Object.assign(next, {
        local: Object.assign(next.local, { [address]: here }),
        remote: Object.assign(next.remote, { [address]: here }),
      });
  }
  return next;
}

/** Differences in these places count as settled until one side changes them again. */
export function withSettled(
  { local, remote }: Agreement,
  own: Values,
  theirs: Values,
  places: readonly Address[],
): Agreement {
  const next: Agreement = { local: { ...local }, remote: { ...remote } };
  for (const address of new Set([...own.keys(), ...theirs.keys()])) {
    if (isOrder(address) || !places.some((place) => isUnder(place, address))) continue;
    next.local[address] = hashOf(own.get(address)) ?? '';
    next.remote[address] = hashOf(theirs.get(address)) ?? '';
  }
  return next;
}

function sharedOrder(...orders: unknown[]): (string | undefined)[] {
  const lists = orders.map(keysIn);
  return lists.map(
    (keys) => keys.filter((key) => lists.every((list) => list.includes(key))).join(' ') || undefined,
  );
}

/** Removes from an agreement of an earlier version what isn't a single value, or is the same as none. */
export function inSingleValues({ local, remote }: Agreement): Agreement {
  const kept = (hashes: Hashes) =>
    Object.fromEntries(
      Object.entries(hashes).filter(([address]) => {
        const { form } = placeIn(ALL, address);
        return stepsOf(address).length === 1 ? false : form !== undefined && !('open' in form);
      }),
    );
  return { local: kept(local), remote: kept(remote) };
}
