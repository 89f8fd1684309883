import { isRecord, type JsonRecord } from '../../../shared/records.ts';

/** The mailbox ids of one place, and the names that all computers use for these mailboxes. */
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

/** A value that is compared as a whole. `read` returns undefined if nothing is set, and throws if it can't read it. */
export type Leaf = {
  read(stored: unknown, names: Names): unknown;
  write(value: unknown, names: Names, stored: unknown): unknown;
};

/** `key` is undefined for an entry that nobody can name. `id` is its name in a record, if that isn't the key. */
export type Entry = [key: string | undefined, stored: unknown, id?: string | undefined];

/** A record or list whose entries are values of their own. */
export type Box = {
  /** The stored form without any entry. A field that equals its member here counts as not set. */
  empty: JsonRecord | unknown[];
  /** Returns undefined if it can't read the record or list. */
  open(stored: unknown, names: Names): Entry[] | undefined;
  close(entries: readonly Entry[]): unknown;
  create(key: string, names: Names): Entry;
  /** Returns the form of an entry; undefined if only another version knows it. */
  at(key: string): Form | undefined;
  /** Without these fields the record is nothing, so it is made, read and deleted as a whole. */
  needs?: readonly string[];
  max?: number;
  /** Says why a change doesn't fit: there is no room, or something is chosen that isn't there. */
  trouble?(next: unknown, before: unknown): 'full' | 'dangling' | undefined;
  /** The order of the entries travels, too. */
  isOrdered?: boolean;
};
export type Form = Leaf | Box;

const asItIs = (value: unknown) => value;
export const leaf = (read: Leaf['read'], write: Leaf['write'] = asItIs): Leaf => ({ read, write });

/** A record with known fields. */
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

/** A record with an entry for each folder or group. */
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
export const byMailbox = (of: Form): Box => record(of, true);

const listOf = (of: Form, member: string, isMailbox: boolean, more: Partial<Box>): Box => ({
  empty: [],
  open: (stored, names) =>
    Array.isArray(stored)
      ? stored.map((entry) => [keyFor(isRecord(entry) ? entry[member] : undefined, isMailbox, names), entry])
      : undefined,
  close: (entries) => entries.map(([, entry]) => entry),
  create: (key, names) => [key, { ...('empty' in of && of.empty), [member]: idFor(key, isMailbox, names) }],
  at: () => of,
  ...more,
});
/** A list of records with ids, in an order that counts. */
export const list = (of: Form, max: number): Box => listOf(of, 'id', false, { max, isOrdered: true });
/** A list with a record for each mailbox. */
export const listByMailbox = (of: Form): Box => listOf(of, 'accountId', true, {});

const present: Leaf = { read: () => true, write: (_value, _names, stored) => stored };
/** A list of texts, each of which is there or not. */
export const texts = (
  keyOf: (entry: unknown, names: Names) => string | undefined,
  more: Partial<Box> = {},
): Box => ({
  empty: [],
  open: (stored, names) =>
    Array.isArray(stored) ? stored.map((entry) => [keyOf(entry, names), entry]) : undefined,
  close: (entries) => entries.map(([, entry]) => entry),
  create: (key) => [key, key],
  at: () => present,
  ...more,
});
export const mailboxes = texts((id, names) => keyFor(id, true, names), {
  create: (key, names) => [key, idFor(key, true, names)],
});
