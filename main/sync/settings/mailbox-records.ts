import type { Badge } from '../../../shared/accounts/badge.ts';
import {
  type MailboxAppearance,
  normalizeMailboxAppearance,
} from '../../../shared/accounts/mailbox-appearance.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import {
  type ExternalImagePreferences,
  normalizeExternalImagePreferences,
  usableImagePolicy,
} from '../../../shared/mail/external-images.ts';
import type { FolderAppearances } from '../../../shared/mail/folder.ts';
import { unlessRefused } from '../../../shared/records.ts';
import { sameJson } from '../../kit/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountFolderAppearances, cleanFolderAppearances } from '../../settings/folder-appearances.ts';
import { effectiveExternalImagePreferences } from '../../settings/image-policies.ts';
import { storedMailboxAppearance } from '../../settings/mailbox-appearances.ts';
import {
  folderAppearanceScope,
  readSharedEntries,
  type SharedEntries,
  withSharedEntry,
} from '../../settings/mailbox-scope.ts';
import { senderNamesForAccounts } from '../../settings/sender-names.ts';
import { type SharedSetting, translateRecord, withOthers } from './setting-contract.ts';
import {
  eachVersion,
  fieldsOf,
  type Merge,
  members,
  recordOf as mergeRecords,
  whole,
  within,
} from './three-way.ts';

type SharedKey =
  | 'sharedMailboxAppearance'
  | 'sharedSenderDisplayNames'
  | 'sharedFolderAppearances'
  | 'sharedExternalImagePreferences';

type Kind<Entry> = {
  label: string;
  /** The profile member with the shared entries, then the older one by account id. */
  keys: readonly [SharedKey, ...(keyof ProfileDocument & string)[]];
  /** Stored for a mailbox without an entry. */
  blank?: Entry;
  own(profile: ProfileDocument, refs: ReadonlyMap<string, string>): Record<string, Entry>;
  read(entry: unknown, isShared: boolean): Entry | null | undefined;
  merge: Merge<Entry | undefined>;
  /** Returns what is still valid of an entry that may be older than sharing. */
  withoutOld?(own: Entry, others: { base: Entry | undefined; theirs: Entry }, old: Old): Entry | undefined;
};
/** `isUntouched`: nothing was stored for the mailbox since it is shared. */
type Old = { profile: ProfileDocument; accountId: string; isUntouched: boolean };

/** A setting with one entry for each mailbox. Shared entries are stored by connection id, which all devices know. */
function ofEachMailbox<Entry>(kind: Kind<Entry>): SharedSetting<Record<string, Entry>> {
  const { label, keys, blank, own, read, merge, withoutOld } = kind;
  const sharedOf = (profile: ProfileDocument) =>
    readSharedEntries(profile[keys[0]] as SharedEntries<Entry> | undefined, profile.sync?.userId);
  return {
    label,
    keys,
    empty: {},
    own: (profile, { refs }) => own(profile, refs),
    read: (stored, mailboxes) =>
      translateRecord(stored as Record<string, unknown>, mailboxes, (entry) =>
        read(entry, mailboxes.isShared),
      ),
    merge: mergeRecords(merge),
    write(stored, incoming, place) {
      const { profile, isShared, mailboxes } = place;
      const present = isShared ? {} : own(profile, new Map([...mailboxes].map((id) => [id, id])));
      for (const id of mailboxes) {
        // A disconnected mailbox still keeps its settings in the shared entries.
        const scope = !isShared && folderAppearanceScope(profile, id);
        if (scope && !sameJson(read(present[id], false), incoming[id])) {
          const entries = withSharedEntry(sharedOf(profile), scope, incoming[id] ?? blank);
          Object.assign(profile, { [keys[0]]: entries });
        }
      }
      return withOthers(stored, incoming, place);
    },
    withoutOld(ours, { base, theirs }, profile, refs) {
      const { entries, migrated } = sharedOf(profile);
      const accountIds = new Map([...refs].map(([accountId, id]) => [id, accountId]));
      // If the mailbox was in the server copy, the baselines already tell whether a value was changed.
      const agreed = profile.sync?.auto?.base?.local ?? {};
      const copied = new Set(
        profile.accounts.flatMap(({ id, email }) => (email.toLowerCase() in agreed ? [id] : [])),
      );
      return recordOf(Object.keys(ours), (id) => {
        const [mine, other] = [ours[id], theirs[id]];
        const isDecided = migrated.includes(id) || copied.has(accountIds.get(id) ?? '');
        if (!withoutOld || isDecided || mine === undefined || other === undefined) return mine;
        const old = { profile, accountId: accountIds.get(id) ?? '', isUntouched: entries[id] === undefined };
        return withoutOld(mine, { base: base[id], theirs: other }, old);
      });
    },
    keep(profile, merged, mailboxes) {
      const { ownerId, entries: stored, migrated } = sharedOf(profile);
      const known = blank === undefined ? merged : { ...recordOf(mailboxes, () => blank), ...merged };
      const entries = withOthers(stored, known, { isOther: (id) => !mailboxes.has(id) });
      const kept = withoutOld
        ? { ownerId, entries, migrated: [...new Set([...migrated, ...mailboxes])] }
        : { ownerId, entries };
      if (withoutOld || Object.keys(entries).length > 0) Object.assign(profile, { [keys[0]]: kept });
      else if (profile[keys[0]]?.ownerId === ownerId) delete profile[keys[0]];
    },
  };
}

export const mailboxAppearance: SharedSetting<Record<string, MailboxAppearance>> = ofEachMailbox({
  label: 'Оформление ящиков',
  keys: ['sharedMailboxAppearance'],
  own: (profile, refs) =>
    Object.fromEntries([...refs].map(([accountId, id]) => [accountId, storedMailboxAppearance(profile, id)])),
  read: (look) => unlessRefused(() => unlessEmpty(normalizeMailboxAppearance(look))),
  merge: fieldsOf(),
});

/** An empty text means that the mailbox has no name of its own. */
export const senderDisplayNames: SharedSetting<Record<string, string>> = ofEachMailbox({
  label: 'Имена отправителей',
  keys: ['sharedSenderDisplayNames'],
  own: senderNamesForAccounts,
  merge: whole,
  read: (name) => normalizeSenderDisplayName(name),
  withoutOld: (name, { base }, { isUntouched }) => (isUntouched && base === undefined ? undefined : name),
});

export const externalImagePreferences: SharedSetting<Record<string, ExternalImagePreferences>> =
  ofEachMailbox<ExternalImagePreferences>({
    label: 'Загрузка внешних изображений',
    keys: ['sharedExternalImagePreferences', 'externalImagePreferences'],
    own: effectiveExternalImagePreferences,
    merge: within(
      fieldsOf<ExternalImagePreferences>({ senders: members, domains: members }, { mode: 'block' }),
      (policy) =>
        !policy || unlessRefused(() => normalizeExternalImagePreferences(policy, true)) !== undefined,
    ),
    read: usableImagePolicy,
    withoutOld(policy, { base }, { profile, accountId }) {
      const old = profile.externalImagePreferences?.[accountId];
      const isOld = old && sameJson(policy, normalizeExternalImagePreferences(old));
      return isOld && base === undefined ? undefined : policy;
    },
  });

type Marks = FolderAppearances[string];

/** An empty object removes the mark of a folder, including an older one. */
export const folderAppearances: SharedSetting<FolderAppearances> = ofEachMailbox<Marks>({
  label: 'Оформление папок',
  keys: ['sharedFolderAppearances', 'folderAppearances'],
  blank: {},
  own: (profile, refs) => recordOf(refs.keys(), (id) => accountFolderAppearances(profile, id)),
  read: (marks, isShared) => unlessEmpty(cleanFolderAppearances(marks, isShared)),
  merge: (versions, terms) => unlessEmpty(mergeMarks(versions, terms)),
  withoutOld(marks, { base, theirs }, { profile, accountId }) {
    const old = cleanFolderAppearances(profile.folderAppearances?.[accountId]);
    const isSuperseded = ([path, mark]: [string, Badge]) =>
      memberOf(base, path) === undefined &&
      sameJson(memberOf(theirs, path), {}) &&
      sameJson(memberOf(old, path), mark);
    return unlessEmpty(Object.fromEntries(Object.entries(marks).filter((entry) => !isSuperseded(entry))));
  },
});

/** Folders stay while either side names them. An empty mark tells other clients to remove theirs. */
const mergeMarks = mergeRecords<Badge>(
  (mark, terms) =>
    (mark.own || mark.theirs) &&
    mergeBadge(
      eachVersion(mark, (found) => found ?? {}),
      terms,
    ),
);
const mergeBadge = fieldsOf<Badge>();

function recordOf<Entry>(
  ids: Iterable<string>,
  read: (id: string) => Entry | undefined,
): Record<string, Entry> {
  return Object.fromEntries(
    [...ids].flatMap((id) => {
      const entry = read(id);
      return entry === undefined ? [] : [[id, entry]];
    }),
  );
}

function unlessEmpty<Value extends object>(value: Value): Value | undefined {
  return Object.keys(value).length > 0 ? value : undefined;
}

/** Folder names can equal inherited members such as `__proto__`. */
function memberOf<Entry>(record: Record<string, Entry> | undefined, key: string): Entry | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}
