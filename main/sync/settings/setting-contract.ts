import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { withChanges } from '../../kit/json-changes.ts';
import { sameJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { eachVersion, type MergeTerms, type Versions } from './three-way.ts';

/** One setting that travels between computers, with the accounts in the server copy. */
export type SyncedSetting<Value extends object> = {
  /** What the user reads about it. */
  label: string;
  /** Nothing is set. It also tells whether the setting is a list or an object: anything else is damaged. */
  empty: Value;
  /**
   * What can be used of a stored value, as far as it concerns these mailboxes, with their ids translated. What is left out
   * because only another version can read it is never compared, changed or deleted.
   */
  read(stored: unknown, mailboxes: Mailboxes): Value | undefined;
  merge(versions: Versions<Value>, terms: MergeTerms): Value;
  /** What takes the place of the value in a profile: the incoming one, with what belongs to other mailboxes. */
  write(stored: unknown, incoming: Value, place: Place): Value;
  /** What a value on the service needs beside its changes. */
  complete?(next: Value, former: Value): Value;
};

/**
 * One that also stands in the document that all clients of a user share, the browser among them. What concerns a mailbox
 * connected for all devices travels there.
 */
export type SharedSetting<Value extends object> = SyncedSetting<Value> & {
  /** The members of the profile that hold it. The first is written, unless `keep` does it. */
  keys: readonly (keyof ProfileDocument & string)[];
  /** What the profile has to share, by account id, when that isn't simply its first member. */
  own?(profile: ProfileDocument, participants: Participants): unknown;
  /**
   * Ours without what is left from before it was shared, where the service already knows better: an old value that
   * nobody touched must not win over one that was chosen in another client.
   */
  withoutOld?(
    own: Value,
    others: { base: Value; theirs: Value },
    profile: ProfileDocument,
    refs: MailboxRefs,
  ): Value;
  /** Stores it for the signed-in user, by the ids of the document. */
  keep?(profile: ProfileDocument, merged: Value, mailboxes: ReadonlySet<string>): void;
};

/** Account id to connection id, for the mailboxes that take part. */
export type MailboxRefs = ReadonlyMap<string, string>;
export type Participants = {
  refs: MailboxRefs;
  /** Groups that stay on this computer. */
  localGroupIds: ReadonlySet<string>;
};

export type Mailboxes = {
  /** The ids that a stored value names mailboxes by, to those wanted. */
  ids: ReadonlyMap<string, string>;
  /** For the shared document, which has only what was chosen. */
  isShared: boolean;
  /** The accounts whose compose preferences were saved on purpose, even when they are empty. */
  configured?: ReadonlySet<unknown>;
};

/** The profile that a setting is written into. */
export type Place = {
  profile: ProfileDocument;
  /** Whether the setting comes from the shared document. */
  isShared: boolean;
  /** The mailboxes that the incoming settings decide about. */
  mailboxes: ReadonlySet<string>;
  /** Whether the mailbox is none of theirs. What belongs to it stays. */
  isOther(mailbox: string): boolean;
  /** Groups that stay although the incoming ones lack them. */
  localGroupIds: ReadonlySet<string>;
  /** Groups that never held a mailbox of the others: their signatures are this computer's business. */
  ownGroupIds?: ReadonlySet<string>;
};

export const idOf = ({ id }: { id: string }) => id;

export function isOfForm<Value extends object>(stored: unknown, { empty }: { empty: Value }): boolean {
  return Array.isArray(empty) ? Array.isArray(stored) : isRecord(stored);
}

/** A stored value; an empty one when it is absent or damaged. */
export function storedIn<Value extends object>(
  holder: JsonRecord,
  name: string,
  setting: SyncedSetting<Value>,
): unknown {
  return isOfForm(holder[name], setting) ? holder[name] : setting.empty;
}

/** Section by section. One that a version lacks has nothing set in it. */
export const mergeSections = (
  settings: readonly (readonly [name: string, setting: Pick<SyncedSetting<object>, 'empty' | 'merge'>])[],
  versions: Versions<object>,
  terms: Omit<MergeTerms, 'way'>,
): Record<string, object> =>
  Object.fromEntries(
    settings.map(([name, { empty, merge }]) => {
      const sections = eachVersion(versions, (version) => (version as Record<string, object>)[name] ?? empty);
      const isAlike = !terms.visit && sameJson(sections.own, sections.theirs);
      return [name, isAlike ? sections.own : merge(sections, { ...terms, way: [name] })];
    }),
  );

/** Settings on the service after a change. All else stays as other programs have written it. */
export function changedSettings(
  stored: JsonRecord,
  settings: readonly (readonly [name: string, setting: SyncedSetting<object>])[],
  before: object,
  after: object,
): JsonRecord {
  const next = { ...stored };
  const [known, wanted] = [before, after] as Record<string, object | undefined>[];
  for (const [name, setting] of settings) {
    if (!wanted?.[name]) continue;
    const former = storedIn(stored, name, setting) as object;
    const changed = withChanges(former, known?.[name] ?? setting.empty, wanted[name]) as object;
    if (!sameJson(changed, former)) next[name] = setting.complete?.(changed, former) ?? changed;
  }
  return next;
}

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

/** The values that there are of each mailbox. */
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

/** Without the fields that are stored with another value: only another version can read that, and a default is no choice. */
export function withoutUnread<Fields extends object>(read: Fields, stored: unknown): Partial<Fields> {
  const given = stored as JsonRecord;
  const isRead = ([field, value]: [string, unknown]) =>
    typeof value === 'object' || given[field] === undefined || given[field] === value;
  return Object.fromEntries(Object.entries(read).filter(isRead)) as Partial<Fields>;
}
