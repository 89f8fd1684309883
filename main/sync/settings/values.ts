import type { Box, Entry, Form, Leaf, Names } from './form.ts';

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

/** The last step to the order of a list, which is the keys of its entries. */
const ORDER = '';
export const isOrder = (address: Address) => address.endsWith('\n');
export const keysIn = (order: unknown) => (typeof order === 'string' && order ? order.split(' ') : []);

/** Inserts what only the second list has, behind the entry that precedes it there. */
export function joined(first: readonly string[], second: readonly string[]): string[] {
  const all = [...first];
  for (const [index, key] of second.entries()) {
    if (!all.includes(key)) all.splice(all.indexOf(second[index - 1] ?? '') + 1, 0, key);
  }
  return all;
}

const isLeaf = (form: Form): form is Leaf => 'read' in form;

const defaultAt = ({ empty }: Box, key: string) =>
  !Array.isArray(empty) && Object.hasOwn(empty, key) ? empty[key] : undefined;
const isSet = (value: unknown, usual: unknown) =>
  value !== undefined &&
  !(value === usual || (Array.isArray(usual) && Array.isArray(value) && value.length === 0));

/** Returns every single value of stored settings. Nothing is left out silently: what can't be read is `UNREAD`. */
export function readValues(form: Form, stored: unknown, names: Names): Values {
  const found = new Map<Address, unknown>();
  collect(form, stored, names, '', found);
  return found;
}

function collect(form: Form, stored: unknown, names: Names, at: Address, found: Map<Address, unknown>): void {
  if (isLeaf(form)) {
    const value = readLeaf(form, stored, names);
    if (value !== undefined) found.set(at, value);
    return;
  }
  const entries = form.open(stored, names);
  if (!entries) {
    found.set(at, UNREAD);
    return;
  }
  const seen = new Set<string>();
  for (const [key, entry] of entries) {
    const inner = key === undefined ? undefined : form.at(key);
    // Of two entries with one key the first counts.
    if (key === undefined || !inner || seen.has(key)) continue;
    seen.add(key);
    if (!isSet(entry, defaultAt(form, key))) continue;
    const address = at ? `${at}\n${key}` : key;
    if (isLeaf(inner) || !inner.needs) collect(inner, entry, names, address, found);
    else collectWhole(inner, entry, names, address, found);
  }
  if (form.isOrdered) found.set(`${at}\n${ORDER}`, [...seen].join(' '));
}

function readLeaf(form: Leaf, stored: unknown, names: Names): unknown {
  try {
    return form.read(stored, names);
  } catch {
    return UNREAD;
  }
}

/** A record that needs certain fields can only be read if they and all others can. */
function collectWhole(form: Box, stored: unknown, names: Names, at: Address, found: Map<Address, unknown>) {
  const values = new Map<Address, unknown>();
  collect(form, stored, names, at, values);
  const isWhole =
    form.needs?.every((field) => values.has(`${at}\n${field}`)) && ![...values.values()].includes(UNREAD);
  if (!isWhole) found.set(at, UNREAD);
  else for (const [address, value] of values) found.set(address, value);
}

/** A change inside a record or list. */
type Step = readonly [steps: readonly string[], value: unknown];
type Place = {
  names: Names;
  at: Address;
  /** Receives the addresses of lists that have no room. */
  full: Set<Address>;
};

/** Returns stored settings with other values. What has no room or no place there is left out. Everything else stays. */
export function withValues(
  form: Form,
  stored: unknown,
  changes: readonly Change[],
  names: Names,
  full = new Set<Address>(),
): unknown {
  const steps = changes.map(([address, value]): Step => [stepsOf(address), value]);
  return steps.length === 0 ? stored : changed(form, stored, steps, { names, at: '', full });
}

function changed(form: Form, stored: unknown, changes: readonly Step[], place: Place): unknown {
  if (isLeaf(form)) return form.write(changes.at(-1)?.[1], place.names, stored);
  const entries = form.open(stored ?? form.empty, place.names);
  if (!entries) return stored;
  const next = form.close(changedEntries(form, entries, changes, place));
  const trouble = form.trouble?.(next, stored ?? form.empty);
  if (!trouble) return next;
  if (trouble === 'full') place.full.add(place.at);
  // Everything else that fits is still stored.
  const parts = [...Map.groupBy(changes, ([steps]) => addressOf(steps.slice(0, 2))).values()];
  return parts.length === 1
    ? stored
    : parts.reduce((fitting, part) => changed(form, fitting, part, place), stored);
}

const isRemoval = (changes: readonly Step[]) => changes.every(([, value]) => value === undefined);

/** Returns whether the changes can make an entry. A new member of a group that isn't there can't. */
const isComplete = (form: Form, changes: readonly Step[]) =>
  isLeaf(form) ||
  (form.needs ?? []).every((field) =>
    changes.some(([[, step], value]) => step === field && value !== undefined),
  );

function changedEntries(form: Box, entries: Entry[], changes: readonly Step[], place: Place): Entry[] {
  const all = new Map<string | number, Entry>();
  for (const [index, entry] of entries.entries()) {
    const key = entry[0] ?? index;
    if (!all.has(key)) all.set(key, entry);
  }
  const order = form.isOrdered ? changes.findLast(([[key]]) => key === ORDER)?.[1] : undefined;
  const byKey = [...Map.groupBy(changes, ([[key = '']]) => key)];
  // Removals come first, because they make room.
  const inTurn = byKey.toSorted(([, one], [, other]) => Number(isRemoval(other)) - Number(isRemoval(one)));
  for (const [key, inside] of inTurn) {
    const inner = form.at(key);
    const known = all.get(key);
    if (!inner || (form.isOrdered && key === ORDER) || (!known && isRemoval(inside))) continue;
    if (!known && all.size >= (form.max ?? Number.POSITIVE_INFINITY)) {
      place.full.add(place.at);
      continue;
    }
    const next =
      known && isRemoval(inside) && inside.some(([steps]) => steps.length === 1)
        ? removedEntry(form, inner, known, place.names)
        : changedEntry(inner, known ?? form.create(key, place.names), known, inside, place);
    if (next) all.set(key, next);
    else all.delete(key);
  }
  return inOrder([...all.values()], keysIn(order));
}

function changedEntry(
  form: Form,
  [key = '', stored, id]: Entry,
  known: Entry | undefined,
  changes: readonly Step[],
  { names, full, at }: Place,
): Entry | undefined {
  if (!known && !isComplete(form, changes)) return undefined;
  const deeper = changes.map(([[, ...steps], value]): Step => [steps, value]);
  try {
    return [key, changed(form, stored, deeper, { names, full, at: at ? `${at}\n${key}` : key }), id];
  } catch {
    // The value names a mailbox that isn't there yet.
    return known;
  }
}

/** Returns what stays of a removed entry: its default, or what the other side can't name. */
function removedEntry(
  form: Box,
  inner: Form,
  [key = '', stored, id]: Entry,
  names: Names,
): Entry | undefined {
  const usual = defaultAt(form, key);
  const rest = usual !== undefined || isLeaf(inner) ? usual : restOf(inner, stored, names);
  return rest === undefined ? undefined : [key, rest, id];
}

/** Sorts the entries that the order names. All others keep their places. */
function inOrder(entries: Entry[], order: readonly string[]): Entry[] {
  if (order.length === 0) return entries;
  const places = new Map(order.map((key, place) => [key, place]));
  const placeOf = ([key = '']: Entry) => places.get(key) ?? -1;
  const named = entries.filter((entry) => placeOf(entry) >= 0);
  const sorted = named.toSorted((one, other) => placeOf(one) - placeOf(other)).values();
  return entries.map((entry) => (placeOf(entry) >= 0 ? (sorted.next().value ?? entry) : entry));
}

/** Returns what stays of a deleted group in a profile: its mailboxes that the other side can't name. */
function restOf(form: Box, stored: unknown, names: Names): unknown {
  if (!names.keepsOthers || !form.needs) return undefined;
  let isKept = false;
  const entries = (form.open(stored, names) ?? []).map(([key, part]): Entry => {
    const inner = key === undefined ? undefined : form.at(key);
    const members = inner && !isLeaf(inner) ? inner.open(part, names) : undefined;
    if (!inner || isLeaf(inner) || !members) return [key, part];
    const others = members.filter(([member]) => member === undefined);
    isKept ||= others.length > 0;
    return [key, inner.close(others)];
  });
  return isKept ? form.close(entries) : undefined;
}

/**
 * Returns the entry that is made and deleted as a whole, if the address is in one, and the first field that it needs: the
 * entry is there if this field is.
 */
export function entryAround(form: Form, address: Address): { entry: Address; head: Address } | undefined {
  let at: Form | undefined = form;
  let entry = '';
  for (const step of stepsOf(address)) {
    at = at && !isLeaf(at) ? at.at(step) : undefined;
    entry = entry ? `${entry}\n${step}` : step;
    if (at && !isLeaf(at) && at.needs) return { entry, head: `${entry}\n${at.needs[0]}` };
  }
  return undefined;
}
