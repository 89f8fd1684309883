import { isRecord, type JsonRecord } from '../../../shared/records.ts';

/** Reads a value that is compared as a whole. Returns undefined if nothing is set, and throws if it can't read it. */
export type Leaf = (stored: unknown) => unknown;

/** A record or list whose entries are values of their own. */
export type Box = {
  /** The stored form without any entry. A field that equals its member here counts as not set. */
  empty: JsonRecord | unknown[];
  /** Returns the form of an entry; undefined if only another version knows it. */
  at(key: string): Form | undefined;
  /** A list has these two: they return the key of an entry, and the stored form of a new one. */
  keyOf?(entry: unknown): string | undefined;
  create?(key: string): unknown;
  /** Without these fields the record is nothing, so it is made, read and deleted as a whole. */
  needs?: readonly string[];
  /** Returns whether a change has no room. */
  isFull?(next: unknown, before: unknown): boolean;
  /** The order of the entries travels, too. Each mailbox has its own: a letter only meets the rules of its mailbox. */
  isOrdered?: boolean;
};
export type Form = Leaf | Box;

/** A record with known fields. */
export const fields = (forms: Record<string, Form>, more: Partial<Box> = {}): Box => ({
  empty: {},
  at: (key) => (Object.hasOwn(forms, key) ? forms[key] : undefined),
  ...more,
});

/** A record with an entry for each folder or group. */
export const record = (of: Form): Box => ({ empty: {}, at: () => of });

const MAILBOX = /^[0-9a-f]{64}$/;
/** Every computer uses the same names for mailboxes. Other ids are of mailboxes that aren't here. */
export const isMailbox = (id: unknown): id is string => typeof id === 'string' && MAILBOX.test(id);
export const byMailbox = (of: Form): Box => ({
  empty: {},
  at: (key) => (isMailbox(key) ? of : undefined),
});

/** Refuses what is larger than `max`. If another version has made it larger, it can still be changed, but not grow. */
export const above =
  (max: number, sizeOf: (stored: never) => number): NonNullable<Box['isFull']> =>
  (next, before) =>
    sizeOf(next as never) > Math.max(max, sizeOf(before as never));
const moreThan = (max: number) => above(max, (entries: unknown[]) => entries.length);

const listBy = (member: string, of: Form): Box => ({
  empty: [],
  keyOf: (entry) => (isRecord(entry) && typeof entry[member] === 'string' ? entry[member] : undefined),
  create: (key) => ({ ...('empty' in of && of.empty), [member]: key }),
  at: () => of,
});
/** A list of records with ids, in an order that counts. */
export const list = (of: Form, max = Number.POSITIVE_INFINITY): Box => ({
  ...listBy('id', of),
  isOrdered: true,
  isFull: moreThan(max),
});
/** A list with a record for each mailbox. */
export const listByMailbox = (of: Form): Box => ({ ...listBy('accountId', of), at: byMailbox(of).at });

/** A list of texts, each of which is there or not. */
export const texts = (read: (entry: unknown) => string | undefined, max = Number.POSITIVE_INFINITY): Box => ({
  empty: [],
  keyOf: read,
  at: () => read,
  isFull: moreThan(max),
});
export const mailboxes = texts((id) => (isMailbox(id) ? id : undefined));
