import type { CloudConnection, MailAccount } from '../../shared/accounts/account.ts';
import { isRecord } from '../../shared/records.ts';
import { isLowerCaseUuid } from '../../shared/text.ts';
import type { ProfileDocument } from '../profile/profile-document.ts';

/** Settings shared by the devices of one sync user, by connection id. */
export type SharedEntries<Entry> = {
  ownerId: string;
  entries: Record<string, Entry>;
  /** Mailboxes whose older settings, stored by account id, have been replaced by these. */
  migrated?: string[];
};

/** Identifies one mailbox of one sync user. */
type MailboxScope = { ownerId: string; id: string };

/** The sync user whose shared settings apply, also after signing out. */
export function settingsOwner(profile: ProfileDocument): string | undefined {
  return profile.sync?.userId || profile.syncProfileOwner || undefined;
}

/** The mailboxes with shared settings: account id to connection id. */
export function accountRefs(profile: ProfileDocument, includeDisconnected = false): Map<string, string> {
  const userId = profile.sync?.userId;
  const linked = profile.accounts.filter(
    ({ cloudConnection }) =>
      cloudConnection &&
      isSharedBy(cloudConnection, userId) &&
      (includeDisconnected || cloudConnection.status !== 'disconnected'),
  );
  // Two accounts for the same mailbox are left out, because they would overwrite each other's settings.
  const copies = Map.groupBy(linked, (account) => account.cloudConnection?.id);
  return new Map(
    [...copies].flatMap(([id, accounts]) => {
      const [account, ...others] = accounts;
      return id && account && others.length === 0 ? [[account.id, id] as const] : [];
    }),
  );
}

/** The key of an account's shared settings; undefined if the account has its own. */
export function folderAppearanceScope(profile: ProfileDocument, accountId: string): MailboxScope | undefined {
  const ownerId = settingsOwner(profile);
  const account = profile.accounts.find(({ id }) => id === accountId);
  const connection = account?.cloudConnection;
  if (!ownerId || !connection || !isSharedBy(connection, ownerId)) return undefined;
  const isDisconnected = (copy: MailAccount) => copy.cloudConnection?.status === 'disconnected';
  const rivals = profile.accounts.filter(
    (other) =>
      other.id !== accountId &&
      other.cloudConnection?.id === connection.id &&
      other.cloudConnection.ownerId === ownerId,
  );
  const isKept = rivals.every((other) => isDisconnected(other) && !isDisconnected(account));
  return isKept ? { ownerId, id: connection.id } : undefined;
}

/** The user's shared settings. Damaged data and data of other users count as empty. */
export function readSharedEntries<Entry>(
  stored: SharedEntries<Entry> | undefined,
  ownerId: string | undefined,
): SharedEntries<Entry> & { migrated: string[] } {
  const isUsable = isRecord(stored) && stored.ownerId === ownerId && isRecord(stored.entries);
  if (!isUsable) return { ownerId: ownerId ?? '', entries: {}, migrated: [] };
  return { ...stored, migrated: Array.isArray(stored.migrated) ? stored.migrated : [] };
}

/** The user's shared settings with those of one mailbox replaced. */
export function withSharedEntry<Entry>(
  stored: SharedEntries<Entry> | undefined,
  { ownerId, id }: MailboxScope,
  entry: Entry,
): SharedEntries<Entry> {
  const shared = readSharedEntries(stored, ownerId);
  return { ...shared, entries: { ...shared.entries, [id]: entry } };
}

function isSharedBy(connection: CloudConnection, ownerId: string | undefined): boolean {
  return connection.ownerId === ownerId && isLowerCaseUuid(connection.id);
}
