import { isRecord, type JsonRecord } from '../../../shared/records.ts';

/** The path of a value, its steps joined by line breaks. */
export type Address = string;
/** Stands for something that only another version can read. It is never compared, changed or deleted. */
export const UNREAD = Symbol('unread');
export type Values = Map<Address, unknown>;
/** The mailbox ids of one stored form, and the names that all computers use for these mailboxes. */
export type Names = {
  known: ReadonlyMap<string, string>;
  stored: ReadonlyMap<string, string>;
  /** True for a profile, where a deleted group stays for mailboxes that the other side doesn't know. */
  keepsOthers?: boolean;
};

export const namesFrom = (known: ReadonlyMap<string, string>): Names => ({
  known,
  stored: new Map([...known].map(([id, name]) => [name, id])),
});
export const nameOf = (steps: readonly string[]): Address => steps.join('\n');
/** Returns whether an address is the given one or below it. */
export const isUnder = (around: Address, address: Address) => `${address}\n`.startsWith(`${around}\n`);
export const stepsOf = (address: Address): string[] => address.split('\n');

/** A value that is compared as a whole. `read` returns undefined if nothing is set, and throws if it can't read it. */
export type Leaf = {
  read(stored: unknown, names: Names): unknown;
  write?(value: unknown, names: Names, stored: unknown): unknown;
};
type Entry = [key: string | undefined, stored: unknown, id?: string | undefined];
/** A record or list whose entries are values of their own. Entries without a key stay as they are. */
export type Box = {
  empty: JsonRecord | unknown[];
  open(stored: unknown, names: Names): Entry[] | undefined;
  close(entries: readonly Entry[]): unknown;
  create(key: string, names: Names): Entry;
  at(key: string): Form | undefined;
  /** Without these fields an entry is nothing, so it is made, read and deleted as a whole. */
  needs?: readonly string[];
  max?: number;
  /** Says why a change doesn't fit: there is no room, or something is named that isn't there. */
  trouble?(next: unknown, before: unknown): 'full' | 'nameless' | undefined;
  /** The order is a value, too: the keys in their order, under the empty key. */
  isOrdered?: boolean;
};
export type Form = Leaf | Box;

export const leaf = (read: Leaf['read'], write?: Leaf['write']): Leaf => (write ? { read, write } : { read });

/** A record with known fields. A field that equals its member in `empty` counts as not set. */
export const fields = (forms: Record<string, Form>, more: Partial<Box> = {}): Box => ({
  empty: {},
  open: (stored) => (isRecord(stored) ? Object.entries(stored) : undefined),
  close: (entries) => Object.fromEntries(entries as [string, unknown][]),
  create: (key) => [key, undefined],
  at: (key) => (Object.hasOwn(forms, key) ? forms[key] : undefined),
  ...more,
});

const keyFor = (id: unknown, isMailbox: boolean, { known }: Names) =>
  isMailbox ? known.get(String(id)) : typeof id === 'string' ? id : undefined;
const idFor = (key: string, isMailbox: boolean, { stored }: Names) =>
  (isMailbox ? stored.get(key) : undefined) ?? key;

/** A record with an entry for each mailbox, folder or group. */
export const record = (of: Form, isMailbox = false): Box => ({
  empty: {},
  open: (stored, names) =>
    isRecord(stored)
      ? Object.entries(stored).map(([id, entry]) => [keyFor(id, isMailbox, names), entry, id])
      : undefined,
  close: (entries) => Object.fromEntries(entries.map(([key, entry, id]) => [id ?? key, entry])),
  create: (key, names) => [key, undefined, idFor(key, isMailbox, names)],
  at: () => of,
});

/** A list of records with ids. */
export const list = (
  of: Form,
  {
    max = Number.POSITIVE_INFINITY,
    by = 'id',
    isOrdered = by === 'id',
  }: { max?: number; by?: string; isOrdered?: boolean } = {},
): Box => ({
  empty: [],
  max,
  isOrdered,
  open: (stored, names) =>
    Array.isArray(stored)
      ? stored.map((entry) => [keyFor(isRecord(entry) ? entry[by] : undefined, by !== 'id', names), entry])
      : undefined,
  close: (entries) => entries.map(([, entry]) => entry),
  create: (key, names) => [key, { ...('empty' in of && of.empty), [by]: idFor(key, by !== 'id', names) }],
  at: () => of,
});

/** A list of texts, each of which is there or not. */
export const texts = (
  keyOf: (entry: unknown, names: Names) => string | undefined,
  { max = Number.POSITIVE_INFINITY, isMailbox = false } = {},
): Box => ({
  empty: [],
  max,
  open: (stored, names) =>
    Array.isArray(stored) ? stored.map((entry) => [keyOf(entry, names), entry]) : undefined,
  close: (entries) => entries.map(([, entry]) => entry),
  create: (key, names) => [key, idFor(key, isMailbox, names)],
  at: () => THERE,
});
const THERE: Leaf = { read: () => true, write: (_, __, stored) => stored };
export const mailboxes = texts((id, names) => keyFor(id, true, names), { isMailbox: true });

const emptyAt = ({ empty }: Box, key: string) =>
  !Array.isArray(empty) && Object.hasOwn(empty, key) ? empty[key] : undefined;
const isSet = (value: unknown, empty: unknown) =>
  value !== undefined &&
  !(value === empty || (Array.isArray(empty) && Array.isArray(value) && value.length === 0));

/** Returns every single value below `stored`. Nothing is left out silently: what can't be read is `UNREAD`. */
export function readValues(form: Form, stored: unknown, names: Names, at: Address = ''): Values {
  const found: Values = new Map();
  if (!('open' in form)) {
    try {
      const value = form.read(stored, names);
      return value === undefined ? found : found.set(at, value);
    } catch {
      return found.set(at, UNREAD);
    }
  }
  const entries = form.open(stored, names);
  if (!entries) return found.set(at, UNREAD);
  const seen = new Set<string>();
  for (const [key, entry] of entries) {
    const inner = key === undefined ? undefined : form.at(key);
    // Of two entries with one key the first counts.
    if (key === undefined || !inner || seen.has(key)) continue;
    seen.add(key);
    if (!isSet(entry, emptyAt(form, key))) continue;
    const address = at ? `${at}\n${key}` : key;
    const values = readValues(inner, entry, names, address);
    const needs = ('needs' in inner && inner.needs) || undefined;
    const isWhole =
      !needs ||
      (needs.every((field) => values.has(`${address}\n${field}`)) && ![...values.values()].includes(UNREAD));
    if (isWhole) for (const [name, value] of values) found.set(name, value);
    else found.set(address, UNREAD);
  }
  if (form.isOrdered) found.set(`${at}\n`, [...seen].join(' '));
  return found;
}

/** Entries that the order doesn't name keep their places. */
function inOrder(entries: readonly Entry[], order: readonly string[]): Entry[] {
  const isNamed = ([key = '']: Entry) => order.includes(key);
  const placeOf = ([key = '']: Entry) => order.indexOf(key);
  const sorted = entries
    .filter(isNamed)
    .toSorted((one, other) => placeOf(one) - placeOf(other))
    .values();
  return entries.map((entry) => (isNamed(entry) ? (sorted.next().value ?? entry) : entry));
}

/** Returns what stays of a deleted entry: its members that the other side can't name. */
function othersIn(form: Box, stored: unknown, names: Names): unknown {
  let isKept = false;
  const entries = (form.open(stored, names) ?? []).map(([key, part]): Entry => {
    const inner = key === undefined ? undefined : form.at(key);
    const all = inner && 'open' in inner ? inner.open(part, names) : undefined;
    if (!inner || !('open' in inner) || !all) return [key, part];
    const others = all.filter(([member]) => member === undefined);
    isKept ||= others.length > 0;
    return [key, inner.close(others)];
  });
  return isKept ? form.close(entries) : undefined;
}

/** Another value at one path; undefined removes it. */
type Step = readonly [steps: readonly string[], value: unknown];

/** Returns the stored form with other values. What has no room or no place there is left out. Everything else stays. */
export function withValues(
  form: Form,
  stored: unknown,
  changes: readonly Step[],
  names: Names,
  /** Receives the addresses of lists that had no room. */
  full = new Set<Address>(),
  at: Address = '',
): unknown {
  if (!('open' in form)) {
    const value = changes.at(-1)?.[1];
    return form.write ? form.write(value, names, stored) : value;
  }
  const entries = form.open(stored ?? form.empty, names);
  if (!entries) return stored;
  const all = new Map<string | number, Entry>();
  for (const [index, entry] of entries.entries())
    if (!all.has(entry[0] ?? index)) all.set(entry[0] ?? index, entry);
  let order: string[] = [];
  const byKey = [...Map.groupBy(changes, ([[step = '']]) => step)];
  const isRemoval = ([, inside]: (typeof byKey)[number]) => inside.every(([, value]) => value === undefined);
  // Removals come first, because they make room.
  for (const [key, inside] of [...byKey.filter(isRemoval), ...byKey.filter((one) => !isRemoval(one))]) {
    const inner = form.at(key);
    const known = all.get(key);
    const isGone = inside.every(([, value]) => value === undefined);
    if (form.isOrdered && key === '') order = String(inside[0]?.[1]).split(' ');
    else if (!inner || (isGone && !known)) continue;
    else if (!known && all.size >= (form.max ?? Number.POSITIVE_INFINITY)) full.add(at);
    else if (isGone && inside.some(([steps]) => steps.length === 1)) {
      const [, entry, id] = known as Entry;
      const isKept = names.keepsOthers && 'needs' in inner && inner.needs;
      const empty = emptyAt(form, key);
      const rest = empty === undefined && isKept ? othersIn(inner as Box, entry, names) : empty;
      if (rest === undefined) all.delete(key);
      else all.set(key, [key, rest, id]);
    } else {
      const [, entry, id] = known ?? form.create(key, names);
      try {
        const deeper = inside.map(([[, ...steps], value]): Step => [steps, value]);
        all.set(key, [key, withValues(inner, entry, deeper, names, full, at ? nameOf([at, key]) : key), id]);
      } catch {
        // The value names a mailbox that isn't there.
      }
    }
  }
  const closed = form.close(order.length > 0 ? inOrder([...all.values()], order) : [...all.values()]);
  const trouble = form.trouble?.(closed, stored ?? form.empty);
  if (!trouble) return closed;
  if (trouble === 'full') full.add(at);
  const parts = [...Map.groupBy(changes, ([steps]) => nameOf(steps.slice(0, 2))).values()];
  return parts.length === 1
    ? stored
    : parts.reduce((fitting, part) => withValues(form, fitting, part, names, full, at), stored);
}

/** Returns the form at an address, and the entry around it that is made and deleted as a whole (`head` is its name). */
export function placeIn(
  form: Form,
  address: Address,
): { form: Form | undefined; entry: Address; head?: Address } {
  let at: Form | undefined = form;
  let entry = '';
  let head = '';
  for (const step of stepsOf(address)) {
    at = at && 'open' in at ? at.at(step) : undefined;
    if (head) continue;
    entry = entry ? `${entry}\n${step}` : step;
    if (at && 'needs' in at && at.needs) head = `${entry}\n${at.needs[0]}`;
  }
  return head ? { form: at, entry, head } : { form: at, entry: address };
}
