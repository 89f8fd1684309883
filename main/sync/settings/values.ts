import { isRecord } from '../../../shared/records.ts';
import { isIdentifier } from '../../../shared/text.ts';
import type { Box, Form } from './form.ts';
import { sorted } from './joined-order.ts';

/** The path of a value, its steps joined by line breaks. */
export type Address = string;
/** Stands for something that only another version can read. It is never compared, changed or deleted. */
export const UNREAD = Symbol('unread');
/** Every single value of all settings. What equals its default isn't there. */
export type Values = ReadonlyMap<Address, unknown>;
/** The new value at one address; undefined removes it. */
export type Change = readonly [address: Address, value: unknown];

export const addressOf = (steps: readonly string[]): Address => steps.join('\n');
export const stepsOf = (address: Address): string[] => address.split('\n');
/** Returns whether an address is the given one or below it. */
export const isUnder = (around: Address, address: Address) =>
  address.startsWith(around) && (address.length === around.length || address[around.length] === '\n');

/**
 * The address of a list's order, which is a value of its own: the keys of the entries. Entries of a mailbox, such as the
 * rules for its letters, have a separate order, whose address ends with the mailbox.
 */
export type OrderAddress = `${Address}\n` | `${Address}\n\n${string}`;
const orderAddress = (list: Address, mailbox: string): OrderAddress =>
  mailbox ? `${list}\n\n${mailbox}` : `${list}\n`;
export const isOrder = (address: Address): address is OrderAddress =>
  address.endsWith('\n') || address.includes('\n\n');
export const listOf = (order: OrderAddress): Address => order.replace(/\n(\n.*)?$/, '');
const mailboxIn = (entry: unknown) =>
  isRecord(entry) && isIdentifier(entry.accountId) ? entry.accountId : '';
export const keysIn = (order: unknown) => (typeof order === 'string' && order ? order.split(' ') : []);

const inside = (at: Address, key: string): Address => (at ? `${at}\n${key}` : key);

/** An entry without a readable key comes from another version, and stays as it is. */
type Entry = [key: string | undefined, stored: unknown];
const entriesIn = ({ keyOf }: Box, stored: unknown): Entry[] | undefined => {
  if (keyOf) return Array.isArray(stored) ? stored.map((entry) => [keyOf(entry), entry]) : undefined;
  return isRecord(stored) ? Object.entries(stored) : undefined;
};
const defaultAt = ({ empty }: Box, key: string) =>
  !Array.isArray(empty) && Object.hasOwn(empty, key) ? empty[key] : undefined;
const hasNeededFields = (form: Form, stored: unknown) =>
  typeof form === 'function' ||
  (form.needs ?? []).every((field) => isRecord(stored) && stored[field] !== undefined);

/** Returns every single value of stored settings. What can't be read is `UNREAD`. Entries without a known key are left out. */
export const readValues = (form: Form, stored: unknown): Values => new Map(valuesAt('', form, stored));

/**
 * Throws if it can't read the stored value. In a record or list only this value is `UNREAD` then, such as a folder's colour.
 * But an entry that needs certain fields is `UNREAD` as a whole, such as a group with a colour of another version.
 */
function valuesAt(at: Address, form: Form, stored: unknown): Change[] {
  if (typeof form === 'function') {
    const value = form(stored);
    return value === undefined ? [] : [[at, value]];
  }
  const entries = entriesIn(form, stored);
  if (!entries || !hasNeededFields(form, stored)) throw new Error('Another version has written this.');
  const seen = new Map<string, unknown>();
  const values = entries.flatMap(([key, entry]) => {
    const inner = key ? form.at(key) : undefined;
    // Of two entries with one key the first counts.
    if (!key || !inner || seen.has(key)) return [];
    seen.set(key, entry);
    if (entry === undefined || entry === defaultAt(form, key)) return [];
    try {
      return valuesAt(inside(at, key), inner, entry);
    } catch (error) {
      if (form.needs) throw error;
      return [[inside(at, key), UNREAD] as const];
    }
  });
  const ordered = Map.groupBy(form.isOrdered ? seen.keys() : [], (key) => mailboxIn(seen.get(key)));
  for (const [mailbox, keys] of ordered) values.push([orderAddress(at, mailbox), keys.join(' ')]);
  return values;
}

/** A change inside a record or list, with its path from there. */
type Step = readonly [steps: readonly string[], value: unknown];
const isRemoval = (changes: readonly Step[]) => changes.every(([, value]) => value === undefined);

/**
 * Returns stored settings with other values. What has no room or no place there is left out. Everything else stays.
 * `full` receives the addresses of lists that have no room.
 */
export function withValues(
  form: Form,
  stored: unknown,
  changes: readonly Change[],
  full = new Set<Address>(),
): unknown {
  const steps = changes.map(([address, value]): Step => [stepsOf(address), value]);
  return steps.length === 0 ? stored : changed('', form, stored, steps, full);
}

function changed(
  at: Address,
  form: Form,
  stored: unknown,
  changes: readonly Step[],
  full: Set<Address>,
): unknown {
  const whole = changes.findLast(([steps]) => steps.length === 0);
  if (whole || typeof form === 'function') return whole?.[1];
  const before = stored ?? form.empty;
  const entries = entriesIn(form, before);
  if (!entries) return stored;
  const next = changedEntries(at, form, entries, changes, full);
  if (!form.isFull?.(next, before)) return next;
  full.add(at);
  // Together they have no room, so each entry is tried alone, removals first. A record with a
  // limit, such as the signatures, consists of lists, so its entries are one step deeper.
  const parts = Map.groupBy(changes, ([steps]) => addressOf(steps.slice(0, form.keyOf ? 1 : 2)));
  const inTurn = [...parts.values()].sort((one, other) => Number(isRemoval(other)) - Number(isRemoval(one)));
  return inTurn.length === 1
    ? stored
    : inTurn.reduce((fitting, part) => changed(at, form, fitting, part, full), stored);
}

function changedEntries(
  at: Address,
  form: Box,
  entries: readonly Entry[],
  changes: readonly Step[],
  full: Set<Address>,
): unknown {
  let next = new Map<string | number, unknown>();
  for (const [index, [key = index, entry]] of entries.entries()) if (!next.has(key)) next.set(key, entry);
  for (const [key, parts] of Map.groupBy(changes, ([[key = '']]) => key)) {
    // Only the address of an order has an empty step.
    if (key === '') {
      for (const [[, mailbox = ''], order] of parts) {
        const keys = keysIn(order).filter((key) => mailboxIn(next.get(key)) === mailbox);
        next = new Map(sorted([...next.keys()], keys).map((key) => [key, next.get(key)]));
      }
      continue;
    }
    const inner = form.at(key);
    if (!inner || (next.get(key) === undefined && isRemoval(parts))) continue;
    const deeper = parts.map(([[, ...steps], value]): Step => [steps, value]);
    const former = next.get(key) ?? form.create?.(key);
    const value = changed(inside(at, key), inner, former, deeper, full);
    const entry = value === undefined ? defaultAt(form, key) : value;
    if (entry === undefined) next.delete(key);
    // A field of an entry that isn't there has no place, such as the colour of a deleted group.
    else if (hasNeededFields(inner, entry)) next.set(key, entry);
  }
  return form.keyOf ? [...next.values()] : Object.fromEntries(next);
}

/**
 * Returns the entry that is made and deleted as a whole, if the address is in one, and the first field that it needs: the
 * entry is there if this field is.
 */
export function entryAround(form: Form, address: Address): { entry: Address; head: Address } | undefined {
  let inner: Form | undefined = form;
  let entry = '';
  for (const step of stepsOf(address)) {
    inner = typeof inner === 'object' ? inner.at(step) : undefined;
    entry = inside(entry, step);
    if (typeof inner === 'object' && inner.needs) return { entry, head: `${entry}\n${inner.needs[0]}` };
  }
  return undefined;
}
