import { hash } from 'node:crypto';
import { stableJson } from '../../kit/input/json-document.ts';
import type { SyncEvent } from '../lineage.ts';
import { isSameOrder } from './joined-order.ts';
import { type Address, isOrder, isUnder, keysIn, UNREAD, type Values } from './values.ts';

export type Hashes = Readonly<Record<Address, string>>;
/** What this computer and a service last agreed on, value by value. Both halves differ where the user kept a difference. */
export type Agreement = { local: Hashes; remote: Hashes };
export const NOTHING: Agreement = { local: {}, remote: {} };

/** Many settings have the same value, such as a colour, whose hash is computed once. */
const cache = new Map<unknown, string>();
const MAX_CACHED = 10_000;

export function hashOf(value: unknown): string | undefined {
  if (value === undefined || value === UNREAD) return undefined;
  const found = cache.get(value) ?? hash('sha256', stableJson({ value }));
  if (typeof value === 'object') return found;
  if (cache.size > MAX_CACHED) cache.clear();
  cache.set(value, found);
  return found;
}

/** The order of a list is kept as it is, because it tells later which entries were moved. */
const hashAt = (address: Address, value: unknown) =>
  isOrder(address) && value ? String(value) : hashOf(value);

export const isSame = (one: unknown, other: unknown) => one === other || hashOf(one) === hashOf(other);

export const hashesOf = (values: Values): Hashes =>
  Object.fromEntries(
    [...values].flatMap(([address, value]) => {
      const hash = hashAt(address, value);
      return hash === undefined ? [] : [[address, hash]];
    }),
  );

/** The agreement of two sides that have the same. */
export const alike = (hashes: Hashes): Agreement => ({ local: hashes, remote: hashes });

/** Returns what was agreed on in some places. */
export function agreedIn({ local, remote }: Agreement, isIn: (address: Address) => boolean): Agreement {
  const only = (hashes: Hashes) =>
    Object.fromEntries(Object.entries(hashes).filter(([address]) => isIn(address)));
  return { local: only(local), remote: only(remote) };
}

/** Replaces the last agreement after the service's data were deleted, or came back from a backup. */
export function agreementAfter(event: SyncEvent, own: Hashes, theirs: Hashes): Agreement {
  // Who differs from the agreement counts as having changed the value: after a reset the service, after a known backup this
  // computer, and after an unknown one both.
  if (event === 'reset') return alike(own);
  return event === 'known' ? alike(theirs) : NOTHING;
}

/**
 * Returns what both sides agree on now. The former agreement stays where they differ, and for values that both lack because
 * they don't travel. In `settled` places, a difference is agreed on until one side changes something there again.
 */
export function agreedOn(
  former: Agreement,
  own: Values,
  theirs: Values,
  travels: (address: Address) => boolean,
  settled: readonly Address[],
): Agreement {
  const next = { local: { ...former.local }, remote: { ...former.remote } };
  const all = [own, theirs].flatMap((side) => [...side.keys()]);
  for (const address of new Set([...all, ...Object.keys(former.local), ...Object.keys(former.remote)])) {
    const [here, there] = [own.get(address), theirs.get(address)];
    const isAlike = isOrder(address) ? isSameOrder(keysIn(here), keysIn(there)) : isSame(here, there);
    const isSettled = !isOrder(address) && settled.some((place) => isUnder(place, address));
    const hash = hashAt(address, there);
    if (isAlike && hash) next.local[address] = next.remote[address] = hash;
    else if (isAlike && travels(address)) {
      delete next.local[address];
      delete next.remote[address];
    } else if (!isAlike && isSettled) {
      next.local[address] = hashOf(here) ?? '';
      next.remote[address] = hash ?? '';
    }
  }
  return next;
}
