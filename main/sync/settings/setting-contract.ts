import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { MergeTerms, Versions } from './three-way.ts';

/** A setting that is synced in the server copy. */
export type SyncedSetting<Value extends object> = {
  /** The name shown to the user. */
  label: string;
  /** The value if nothing is set. Stored values of another type (list or object) are ignored. */
  empty: Value;
  /** Returns the readable entries of these mailboxes, with translated ids. Others are never compared or changed. */
  read(stored: unknown, mailboxes: Mailboxes): Value | undefined;
  merge(versions: Versions<Value>, terms: MergeTerms): Value;
  /** Returns the new value for a profile: the incoming one together with the entries of other mailboxes. */
  write(stored: unknown, incoming: Value, place: Place): Value;
  /** Adds the members that the value needs on the service. */
  complete?(next: Value, former: Value): Value;
};

/** A setting that is also in the document shared with the browser, for mailboxes connected for all devices. */
export type SharedSetting<Value extends object> = SyncedSetting<Value> & {
  /** The profile members that hold the setting. The first one is written, unless there is `keep`. */
  keys: readonly (keyof ProfileDocument & string)[];
  /** Returns the value to share by account id, if it isn't simply the first member. */
  own?(profile: ProfileDocument, participants: Participants): unknown;
  /** Removes values from before the setting was shared, if nobody touched them and another client has a newer one. */
  withoutOld?(
    own: Value,
    others: { base: Value; theirs: Value },
    profile: ProfileDocument,
    refs: MailboxRefs,
  ): Value;
  /** Stores the merged value for the signed-in user, by connection id. */
  keep?(profile: ProfileDocument, merged: Value, mailboxes: ReadonlySet<string>): void;
};

/** Account ids to connection ids, for the connected mailboxes. */
export type MailboxRefs = ReadonlyMap<string, string>;
export type Participants = {
  refs: MailboxRefs;
  /** Groups that aren't shared. */
  localGroupIds: ReadonlySet<string>;
};

export type Mailboxes = {
  /** The stored mailbox ids to the wanted ones. */
  ids: ReadonlyMap<string, string>;
  /** True for the shared document, which contains only chosen values. */
  isShared: boolean;
  /** Accounts whose compose preferences were saved on purpose, even if empty. */
  configured?: ReadonlySet<unknown>;
};

/** The target profile of a write. */
export type Place = {
  profile: ProfileDocument;
  /** True if the setting comes from the shared document. */
  isShared: boolean;
  /** The mailboxes whose entries are replaced. */
  mailboxes: ReadonlySet<string>;
  /** Returns whether the mailbox is not among them, so that its entries stay. */
  isOther(mailbox: string): boolean;
  /** Groups that stay although they aren't in the incoming settings. */
  localGroupIds: ReadonlySet<string>;
  /** Groups that never held a synced mailbox, so that their signatures stay local. */
  ownGroupIds?: ReadonlySet<string>;
};

export const idOf = ({ id }: { id: string }) => id;

const isOfForm = (stored: unknown, { empty }: { empty: object }) =>
  Array.isArray(empty) ? Array.isArray(stored) : isRecord(stored);

export const readSetting = (stored: unknown, setting: SyncedSetting<object>, mailboxes: Mailboxes) =>
  isOfForm(stored, setting) ? setting.read(stored, mailboxes) : undefined;

/** Returns a stored value, or the empty one if it is missing or damaged. */
export const storedIn = (holder: JsonRecord, name: string, setting: SyncedSetting<object>): unknown =>
  isOfForm(holder[name], setting) ? holder[name] : setting.empty;

export function accountsOf({ ids }: Mailboxes): { id: string }[] {
  return [...ids.keys()].map((id) => ({ id }));
}

export function translateIds(stored: unknown, { ids }: Pick<Mailboxes, 'ids'>): string[] {
  return Array.isArray(stored) ? [...new Set(stored.flatMap((id) => ids.get(id) ?? []))] : [];
}

export function translateEntries<Entry extends { accountId: string }>(
  entries: readonly Entry[],
  { ids }: Mailboxes,
): Entry[] {
  return entries.flatMap((entry) => {
    const accountId = ids.get(entry.accountId);
    return accountId === undefined ? [] : [{ ...entry, accountId }];
  });
}

export function translateRecord<Stored, Entry>(
  record: Record<string, Stored>,
  { ids }: Mailboxes,
  read: (entry: Stored | undefined) => Entry | null | undefined,
): Record<string, Entry> {
  return Object.fromEntries(
    [...ids].flatMap(([id, wanted]) => {
      const entry = Object.hasOwn(record, id) ? read(record[id]) : undefined;
      return entry === undefined || entry === null ? [] : [[wanted, entry]];
    }),
  );
}

export function withOthers<Entry>(
  stored: unknown,
  incoming: Record<string, Entry>,
  { isOther }: Pick<Place, 'isOther'>,
): Record<string, Entry> {
  const others = Object.entries(stored as JsonRecord).filter(([id]) => isOther(id));
  return { ...(Object.fromEntries(others) as Record<string, Entry>), ...incoming };
}

/** Removes defaults that replaced an unreadable value, because nobody chose them. */
export function withoutUnread<Fields extends object>(read: Fields, stored: unknown): Partial<Fields> {
  const given = stored as JsonRecord;
  const isRead = ([field, value]: [string, unknown]) =>
    typeof value === 'object' || given[field] === undefined || given[field] === value;
  return Object.fromEntries(Object.entries(read).filter(isRead)) as Partial<Fields>;
}
