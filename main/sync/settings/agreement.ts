import { hash } from 'node:crypto';
import { stableJson } from '../../kit/input/json-document.ts';
import type { SyncEvent } from '../lineage.ts';
import { isSameOrder } from './joined-order.ts';
import { type Address, isOrder, isUnder, keysIn, UNREAD, type Values } from './values.ts';

export type Hashes = Readonly<Record<Address, string>>;
/** What this computer and a service last agreed on, value by value. Both halves differ where the user kept a difference. */
export type Agreement = { local: Hashes; remote: Hashes };
export const NOTHING: Agreement = { local: {}, remote: {} };

/** Many values are the same, such as the colour of a mark. */
const MAX_KNOWN = 10_000;
const known = new Map<unknown, string>();

export function hashOf(value: unknown): string | undefined {
  if (value === undefined || value === UNREAD) return undefined;
  const found = known.get(value) ?? hash('sha256', stableJson({ value }));
  if (typeof value === 'object') return found;
  if (known.size > MAX_KNOWN) known.clear();
  known.set(value, found);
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

/** After the service has lost data, this agreement decides who counts as having changed the values that differ now. */
export function agreementAfter(event: SyncEvent, own: Hashes, theirs: Hashes): Agreement {
  // After a reset the service has changed them, after a known backup this computer, and after an unknown one both.
  if (event === 'reset') return alike(own);
  return event === 'known' ? alike(theirs) : NOTHING;
}

/**
 * Returns what both sides agree on now. Where they differ, and outside of `isMet`, the former agreement stays. Only in `settled`
 * places, a difference is agreed on until one side changes something there again.
 */
export function agreedOn(
  former: Agreement,
  own: Values,
  theirs: Values,
  isMet: (address: Address) => boolean,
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
    else if (isAlike && isMet(address)) {
      delete next.local[address];
      delete next.remote[address];
    } else if (!isAlike && isSettled) {
      next.local[address] = hashOf(here) ?? '';
      next.remote[address] = hash ?? '';
    }
  }
  return next;
}
